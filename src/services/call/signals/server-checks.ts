import { isContact } from '@/state/contacts';
import { createServerChecks } from './create-server-checks';

export const { takeServerCheck } = createServerChecks(isContact);

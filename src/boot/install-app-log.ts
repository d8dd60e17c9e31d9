import { installAppLog } from '@/diagnostics/app-log';

installAppLog();

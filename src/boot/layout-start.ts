import { markBootStep } from './boot-clock';

markBootStep('layoutStart');

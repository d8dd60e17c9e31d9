import { markBootStep } from './boot-clock';

// No push starts a page. What shows notifications comes later, before the first message.
markBootStep('pushBackground');

import { markBootStep } from './boot-clock';

// Browsers never start a page for a push. The code for notifications is loaded later, before the
// first message.
markBootStep('pushBackground');

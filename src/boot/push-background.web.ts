import { markBootStep } from './boot-clock';

// This step has nothing to do in browsers, because they never start a page for a push. The code for
// notifications is loaded later, just before messaging starts.
markBootStep('pushBackground');

// The entry point of the Office engine's worker. It can't load anything, and has neither Web Crypto
// nor WebAssembly. The worker's name is the job's id.
import { answerCommands } from './answer-commands';

const jobId = self.name;
const post = (message: unknown) => self.postMessage(message);
const answer = answerCommands(jobId, post);
self.onmessage = ({ data }) => answer(data);
post({ jobId, seq: 0, type: 'ready' });

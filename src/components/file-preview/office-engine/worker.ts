// The whole program of the Office engine's worker. It may load nothing, and has neither Web Crypto nor
// WebAssembly. Its name is the job's id.
import { answerCommands } from './answer-commands';

const jobId = self.name;
const post = (message: unknown) => self.postMessage(message);
const answer = answerCommands(jobId, post);
self.onmessage = ({ data }) => answer(data);
post({ jobId, seq: 0, type: 'ready' });

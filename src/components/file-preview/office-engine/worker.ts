// The entry point of the Office engine's worker. It can't load anything or use WebAssembly, and in
// browsers it has no Web Crypto. The worker's name is the job's id.
import { answerCommands } from './answer-commands';

const jobId = self.name;
const post = (message: unknown) => self.postMessage(message);
const answer = answerCommands(jobId, post);
self.onmessage = ({ data }) => answer(data);
post({ jobId, seq: 0, type: 'ready' });

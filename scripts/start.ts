/**
 * Starts the local network and the app: `npm start` to try it, `npm run dev` to work on its code.
 */

import './node-variants.ts';

const { runApp } = await import('./run-app.ts');
await runApp({ isDevelopment: process.argv.includes('--dev') }).catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});

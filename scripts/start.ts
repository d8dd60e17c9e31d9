/** Starts the local network and the app: `npm start`, or `npm run dev` to work on the app. */

import './node-variants.ts';

const { runApp } = await import('./run-app.ts');
await runApp({ isDevelopment: process.argv.includes('--dev') }).catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});

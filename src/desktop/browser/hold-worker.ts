// Holds the application's first window. The main process is still loading then, and on a busy machine it would hear of
// the window only after the window manager has shown it.

import { parentPort, workerData } from 'node:worker_threads'
import { connectX } from '../protocol/x11.ts'
import { holdWindows } from './x11-hold.ts'

const claim = holdWindows(await connectX())(workerData)
parentPort?.once('message', async () => {
  const held = await claim()
  await held?.outOfSight
  parentPort?.postMessage(held?.id)
})

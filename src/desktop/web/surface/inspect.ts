import { setTimeout as pause } from 'node:timers/promises'
import type { Frame } from '../frames.ts'
import type { EngineView } from '../view.ts'
import { revealNode } from './inspect.in-page.ts'

const LOOK_MS = 100

/** Shows in the developer tools the element of the frame that was last clicked with the right button. */
export async function inspectClicked({ session, contextId, frameId }: Frame, tools: EngineView): Promise<void> {
  const { result } = await session.send('Runtime.evaluate', { expression: 'tools.clicked()', contextId })
  const { node } = await session.send('DOM.describeNode', { objectId: result.objectId })

  async function inTools(expression: string): Promise<unknown> {
    const page = await tools.page()
    const { result, exceptionDetails } = await page.session.send('Runtime.evaluate', { expression, awaitPromise: true })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }
  // The tools are ready when they have drawn their first panel.
  while (!(await inTools(`document.querySelector('.panel') !== null`))) await pause(LOOK_MS)
  await inTools(`(${revealNode})((path) => import(path), ${JSON.stringify(frameId)}, ${node.backendNodeId})`)
}

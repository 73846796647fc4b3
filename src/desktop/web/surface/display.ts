// The main process's end of a surface in a window's page.

import { randomUUID } from 'node:crypto'
import { ORIGIN } from '../../browser/origin.ts'
import { openMenu } from '../../windows/menu.in-page.ts'
import type { EnginePage, PageConnection } from '../../windows/page.ts'
import { controlFor, createDisplay, drawPictures, takeInput } from './display.in-page.ts'
import { callOf } from './frame-script.ts'
import type { Display, HumanInput } from './messages.ts'
import type { Pictures } from './pictures.ts'

const WORLD = 'yelto-display'
const BINDING = 'yeltoInput'
const PARTS = `{${Object.entries({ drawPictures, takeInput, openMenu, controlFor }).map(([name, part]) => `${name}: ${part}`)}}`

type Calls = Omit<Display, 'files'>

export interface PageDisplay {
  /** Answers nothing when the page has gone. */
  call<Name extends keyof Calls>(
    name: Name,
    ...args: Parameters<Calls[Name]>
  ): Promise<Awaited<ReturnType<Calls[Name]>> | undefined>
  /** Of the files that were last dropped or chosen. */
  pathsOf(count: number): Promise<string[]>
  close(): void
}

async function worldOf({ session, frameId }: PageConnection) {
  const [, { executionContextId: contextId }] = await Promise.all([
    session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
    session.send('Page.createIsolatedWorld', { frameId, worldName: WORLD }),
  ])
  return contextId
}

/** Puts a surface into the document that the page shows now. */
export function openDisplay(
  page: EnginePage,
  pictures: Pictures,
  onInput: (input: HumanInput) => void,
): PageDisplay | undefined {
  const connection = page.connection()
  if (!connection) return undefined
  const { session } = connection
  const name = `display_${randomUUID().replaceAll('-', '')}`
  const path = `/.${name}`
  const closed = new AbortController()
  const world = worldOf(connection)

  const evaluate = async (expression: string, options?: { returnByValue?: boolean; userGesture?: boolean }) => {
    const contextId = await world
    const answer = await session.send('Runtime.evaluate', { expression, contextId, awaitPromise: true, ...options })
    if (answer.exceptionDetails) console.error('[desktop] web view:', answer.exceptionDetails.exception?.description)
    return answer.result
  }
  /** The document has gone, and the surface with it. */
  const gone = () => undefined

  const stopServing = page.serve(path, async () => {
    const picture = await pictures.next(closed.signal)
    // The page's own pixels may be larger than the window's.
    return picture && { type: `${picture.type};scale=${picture.scale * page.zoom()}`, body: picture.bytes }
  })
  const stopListening = session.on('Runtime.bindingCalled', ({ name: binding, payload }) => {
    if (binding === BINDING && payload.startsWith(name)) onInput(JSON.parse(payload.slice(name.length)))
  })
  const post = `(input) => ${BINDING}('${name}' + JSON.stringify(input))`
  evaluate(`void (globalThis.${name} = (${createDisplay})('${ORIGIN}${path}', ${post}, ${PARTS}))`).catch(gone)

  return {
    call: (method, ...args) =>
      // A pop-up opens only after a gesture, and the user's own may be too long ago.
      evaluate(callOf(`${name}.${method}`, ...args), {
        returnByValue: true,
        userGesture: ['pick', 'chooseFiles', 'chooseFolder'].includes(method),
      }).then(({ value }) => value, gone),

    async pathsOf(count) {
      const pathOf = async (index: number) => {
        const { objectId = '' } = await evaluate(`${name}.files[${index}]`)
        return (await session.send('DOM.getFileInfo', { objectId })).path
      }
      // A file that lives only in memory has no path.
      const paths = await Promise.all(Array.from({ length: count }, (_, index) => pathOf(index).catch(() => '')))
      return paths.filter(Boolean)
    },

    close() {
      evaluate(`${name}.remove(); delete globalThis.${name}`).catch(gone)
      closed.abort()
      stopServing()
      stopListening()
    },
  }
}

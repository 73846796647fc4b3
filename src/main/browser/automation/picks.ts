// The human points at an element. It runs beside the commands and never waits for them.

import type { PageProtocol } from '#desktop'
import type { Documents, PageDocument } from './documents.ts'
import { originOf } from './page/pick.in-page.ts'
import { BrowserCommandError, type PickRef, type RawPick } from './types.ts'

const FLASH_MS = 1400
/** The new document takes the mode a moment after it has come. */
const REARM_MS = 150

const tint = (r: number, g: number, b: number, a: number) => ({ r, g, b, a })
const HIGHLIGHT = {
  contentColor: tint(88, 130, 255, 0.35),
  paddingColor: tint(88, 130, 255, 0.2),
  borderColor: tint(88, 130, 255, 0.9),
}

export interface PicksDeps {
  connect(): Promise<Documents>
  url(): string
  generation(): number
  onPicked(pick: RawPick): void
  onMode(on: boolean): void
}

type Connection = Pick<PageProtocol, 'send' | 'on'>

const samePage = (a: string, b: string) => {
  if (!URL.canParse(a) || !URL.canParse(b)) return a === b
  const [first, second] = [new URL(a), new URL(b)]
  return first.origin === second.origin && first.pathname === second.pathname
}

const gone = (id: string) =>
  new BrowserCommandError(
    'pick_gone',
    `указанного элемента ${id} нет на этой странице — открой его страницу или попроси указать снова`,
  )

export function createPicks({ connect, url, generation, onPicked, onMode }: PicksDeps) {
  let mode = false
  let flash: NodeJS.Timeout | undefined
  let rearm: NodeJS.Timeout | undefined
  const watched = new WeakSet<Connection>()

  function setMode(on: boolean) {
    if (mode === on) return
    mode = on
    onMode(on)
  }

  /** Of an element in whatever frame. The engine knows a node only in the document to which it belongs. */
  async function describe(documents: Documents, backendNodeId: number, from?: object): Promise<RawPick | undefined> {
    for await (const document of documents.all()) {
      if (from && document.session !== from) continue
      // What is written in an element is no element: the pick is the one around it.
      const body = 'return tools.pick.describe(this.closest ? this : this.parentElement)'
      const told = await document.withNode(backendNodeId, body).catch(() => undefined)
      if (!told) continue
      const { object } = await document.session.send('DOM.resolveNode', { backendNodeId })
      const asked = { objectId: object.objectId, functionDeclaration: String(originOf), returnByValue: true }
      const { result } = await document.session.send('Runtime.callFunctionOn', asked)
      return { ...(told as RawPick), ...result.value, backendNodeId, generation: generation(), url: url() }
    }
  }

  async function setInspecting(connection: Connection, on: boolean) {
    await connection.send('DOM.enable')
    await connection.send('Overlay.enable')
    await connection.send('Overlay.setInspectMode', {
      mode: on ? 'searchForNode' : 'none',
      highlightConfig: HIGHLIGHT,
    })
  }

  async function arm(): Promise<void> {
    const documents = await connect()
    for (const connection of documents.connections()) {
      if (!watched.has(connection)) {
        watched.add(connection)
        connection.on('Overlay.inspectNodeRequested', async ({ backendNodeId }) => {
          if (!mode) return
          await stop()
          const pick = await describe(documents, backendNodeId, connection).catch(() => undefined) // it has gone
          if (pick) onPicked(pick)
        })
      }
      await setInspecting(connection, true)
    }
  }

  async function stop(): Promise<void> {
    clearTimeout(rearm)
    if (!mode) return
    setMode(false)
    try {
      for (const connection of (await connect()).connections()) {
        await setInspecting(connection, false)
        await connection.send('Overlay.hideHighlight')
      }
    } catch {
      // The page has gone, and the mode with it.
    }
  }

  /** A pick's element where it is now: the node itself, else what its selector finds. */
  async function locate(documents: Documents, pick: PickRef) {
    if (!samePage(pick.url, url())) throw gone(pick.id)
    const isKnown = pick.backendNodeId > 0 && pick.generation === generation()
    const number = 'return this.isConnected ? tools.tree.numberOf(this.closest ? this : this.parentElement) : 0'
    const ways = [
      isKnown && ((document: PageDocument) => document.withNode(pick.backendNodeId, number).catch(() => 0)),
      (document: PageDocument) => document.call('pick', 'numberOf', pick.selector),
    ]
    for (const way of ways) {
      if (!way) continue
      for await (const document of documents.all()) {
        const found = Number(await way(document))
        if (!found) continue
        document.last = Math.max(document.last, found)
        return { document, number: found }
      }
    }
    throw gone(pick.id)
  }

  return {
    mode: () => mode,
    async start() {
      await arm()
      setMode(true)
    },
    stop,
    /** The main frame has another document. */
    onDocument() {
      clearTimeout(rearm)
      if (mode) rearm = setTimeout(() => mode && arm().catch(() => setMode(false)), REARM_MS).unref()
    },

    async at(x: number, y: number): Promise<RawPick | undefined> {
      const documents = await connect()
      let document = await documents.withMain(async (main) => main)
      let hit = await document.call('reach', 'at', { x: Math.round(x), y: Math.round(y) })
      for (let inner = hit?.inner; hit && inner; inner = hit?.inner) {
        const framed = await documents.inFrame(document, hit.number)
        if (!framed) break
        document = framed
        hit = await document.call('reach', 'at', inner)
      }
      const node =
        hit &&
        (await document.withObject(`tree.element(${hit.number})`, async (objectId) => {
          const described = await document.session.send('DOM.describeNode', { objectId, depth: 0 })
          return described.node.backendNodeId
        }))
      const pick = node ? await describe(documents, node, document.session) : undefined
      if (pick) onPicked(pick)
      return pick
    },

    async refOf(pick: PickRef): Promise<string> {
      const { document, number } = await locate(await connect(), pick)
      return `${document.prefix}${number}`
    },

    async flash(pick: PickRef): Promise<void> {
      const documents = await connect()
      const { document, number } = await locate(documents, pick)
      if (mode) return
      const { session } = document
      await session.send('DOM.enable')
      await session.send('Overlay.enable')
      await document.withObject(`tree.element(${number})`, (objectId) =>
        session.send('Overlay.highlightNode', { objectId, highlightConfig: HIGHLIGHT }),
      )
      clearTimeout(flash)
      flash = setTimeout(() => {
        if (!mode) session.send('Overlay.hideHighlight').catch(() => {}) // the page has gone
      }, FLASH_MS).unref()
    },

    dispose() {
      clearTimeout(rearm)
      clearTimeout(flash)
      setMode(false)
    },
  }
}

import { TitleDelivery } from './title-delivery.ts'

export interface DeliveryDeps {
  /** Runs a command in the main window; rejects while the window can't answer. */
  control(command: 'renamePane' | 'bindCodexSession', payload: object): Promise<unknown>
  /** The user lets terminals be named after what their agents do. */
  namesPanes(): boolean
  /** The full id of a session that Codex showed cut; null while it can't be told. */
  resolveCodexSession(paneId: string, ref: string): Promise<string | null>
  /** The conversation of the pane goes on in this Codex session. */
  relinkCodex(paneId: string, sessionId: string): Promise<unknown>
  resetClaudeSessionCache(): void
}

const OPENCODE_SESSION = /^ses_[A-Za-z0-9]{8,64}$/

/** Tells the main window what agents called their conversations and in which sessions they work. */
export function createDeliveries(deps: DeliveryDeps) {
  const bind = (paneId: string, sessionId: string) => deps.control('bindCodexSession', { paneId, sessionId })

  const titles = new TitleDelivery(async (paneId, title) => {
    if (deps.namesPanes()) await deps.control('renamePane', { paneId, title })
  })
  const codexSessions = new TitleDelivery(async (paneId, ref) => {
    const sessionId = await deps.resolveCodexSession(paneId, ref)
    if (!sessionId) throw new Error('Codex session identity is not available yet')
    await bind(paneId, sessionId)
    await deps.relinkCodex(paneId, sessionId)
  })
  const claudeSessions = new TitleDelivery(async (paneId, sessionId) => {
    await bind(paneId, sessionId)
    deps.resetClaudeSessionCache()
  })
  const opencodeSessions = new TitleDelivery(bind)
  const opencodeBound = new Map<string, string>()

  return {
    title(paneId: string, title: string) {
      if (deps.namesPanes()) titles.push(paneId, title)
    },
    codexSession: (paneId: string, ref: string) => codexSessions.push(paneId, ref),
    claudeSession: (paneId: string, sessionId: string) => claudeSessions.push(paneId, sessionId),
    opencodeSession(paneId: string, sessionId: string) {
      if (!OPENCODE_SESSION.test(sessionId) || opencodeBound.get(paneId) === sessionId) return
      opencodeBound.set(paneId, sessionId)
      opencodeSessions.push(paneId, sessionId)
    },
  }
}

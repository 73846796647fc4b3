import type { PaneLinks } from '#main/conversations'
import type { Settings } from '#main/platform'
import { codexSessionIds, resetClaudeSessionCache } from '#main/sessions'
import type { Shell } from '#main/shell'
import { resolveCodexSessionRef } from '#shared/harness'
import { createNoteClaudeSession } from './claude-session.ts'
import { TitleDelivery } from './title-delivery.ts'

export interface PaneTitlesDeps {
  settings: Settings
  inPage: Shell['inPage']
  links: Pick<PaneLinks, 'paneSession' | 'noteSession'>
}

const OPENCODE_SESSION = /^ses_[A-Za-z0-9]{8,64}$/

/** Tells the main window what agents called their conversations and in which sessions they work. */
export function createPaneTitles({ settings, inPage, links }: PaneTitlesDeps) {
  const namesPanes = () => settings.current().autoNameTerminal
  async function bind(paneId: string, sessionId: string) {
    await inPage('bindCodexSession', { paneId, sessionId })
    void links.noteSession(paneId, sessionId)
  }

  const titles = new TitleDelivery(async (paneId, title) => {
    if (namesPanes()) await inPage('renamePane', { paneId, title })
  })
  const codexSessions = new TitleDelivery(async (paneId, ref) => {
    // Codex may show only the first part of the id.
    const sessionId = resolveCodexSessionRef(
      ref,
      await codexSessionIds(links.paneSession(paneId)?.storeEnv?.CODEX_HOME),
    )
    if (!sessionId) throw new Error('Codex session identity is not available yet')
    await bind(paneId, sessionId)
  })
  const claudeSessions = new TitleDelivery(async (paneId, sessionId) => {
    await bind(paneId, sessionId)
    resetClaudeSessionCache()
  })
  const opencodeSessions = new TitleDelivery(bind)
  const opencodeBound = new Map<string, string>()

  return {
    title(paneId: string, title: string) {
      if (namesPanes()) titles.push(paneId, title)
    },
    codexSession: (paneId: string, ref: string) => codexSessions.push(paneId, ref),
    claudeSession: createNoteClaudeSession({
      linkOf: links.paneSession,
      deliver: (paneId, sessionId) => claudeSessions.push(paneId, sessionId),
    }),
    opencodeSession(paneId: string, sessionId: string) {
      if (!OPENCODE_SESSION.test(sessionId) || opencodeBound.get(paneId) === sessionId) return
      opencodeBound.set(paneId, sessionId)
      opencodeSessions.push(paneId, sessionId)
    },
  }
}

export type PaneTitles = ReturnType<typeof createPaneTitles>

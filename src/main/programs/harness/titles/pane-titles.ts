import type { Settings } from '#main/base/platform'
import type { PaneLinks } from '#main/programs/conversations'
import { codexSessionIds, resetClaudeSessionCache } from '#main/programs/sessions'
import type { Shell } from '#main/window/shell'
import { OPENCODE_SESSION_RE, resolveCodexSessionRef, UUID } from '#shared/programs/harness'
import { isOwnPrompt } from './own-prompts.ts'
import { createSessionNote } from './session-note.ts'
import { TitleDelivery } from './title-delivery.ts'

export interface PaneTitlesDeps {
  settings: Settings
  inPage: Shell['inPage']
  links: Pick<PaneLinks, 'paneSession' | 'noteSession'>
}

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
    // Codex may show only the first part of the id. The store is looked through only then.
    const sessionId =
      resolveCodexSessionRef(ref, []) ??
      resolveCodexSessionRef(ref, await codexSessionIds(links.paneSession(paneId)?.storeEnv?.CODEX_HOME))
    if (!sessionId) throw new Error('Codex session identity is not available yet')
    await bind(paneId, sessionId)
  })
  const claudeSessions = new TitleDelivery(async (paneId, sessionId) => {
    await bind(paneId, sessionId)
    resetClaudeSessionCache()
  })
  const opencodeSessions = new TitleDelivery(bind)
  const noteClaude = createSessionNote({
    linkOf: links.paneSession,
    deliver: (paneId, sessionId) => claudeSessions.push(paneId, sessionId),
  })
  const noteOpencode = createSessionNote({
    // The link may have found the session by itself, and then the window has not heard of it.
    linkOf(paneId) {
      const link = links.paneSession(paneId)
      return link && { spawnAt: link.spawnAt }
    },
    deliver: (paneId, sessionId) => opencodeSessions.push(paneId, sessionId),
  })

  return {
    title(paneId: string, title: string) {
      if (namesPanes() && !isOwnPrompt(title)) titles.push(paneId, title)
    },
    codexSession: (paneId: string, ref: string) => codexSessions.push(paneId, ref),
    claudeSession(paneId: string, sessionId: string) {
      const link = links.paneSession(paneId)
      if (UUID.test(sessionId) && link?.provider === 'claude' && link.sessionId) noteClaude(paneId, sessionId)
    },
    opencodeSession(paneId: string, sessionId: string) {
      if (OPENCODE_SESSION_RE.test(sessionId)) noteOpencode(paneId, sessionId)
    },
  }
}

export type PaneTitles = ReturnType<typeof createPaneTitles>

import { userMessage } from '#shared/platform'
import type { AccountProvider } from '#shared/programs/network'
import { findLoginToken } from './login-token.ts'

const TAIL_LENGTH = 6000
const CODEX_CHECK_MS = 1000

/** The pane signs this account in. */
export interface LoginWatch {
  accountId: string
  provider: AccountProvider
  name: string
}

export interface LoginWatchDeps {
  /** Rejects with the reason why the token was not stored. */
  storeToken(accountId: string, token: string): Promise<void>
  /** Tells one login of a Codex account from the next; nothing while there is none. */
  codexLogin(accountId: string): number | undefined
  tell(paneId: string, text: string, good: boolean): void
  onSignedIn(): void
}

interface Watched extends LoginWatch {
  tail: string
  /** An account that signs in anew still has its old login when the program starts. */
  loginBefore?: number
  timer?: NodeJS.Timeout
}

/** Notices in the output of a login pane that the login is done. */
export function createLoginWatch({ storeToken, codexLogin, tell, onSignedIn }: LoginWatchDeps) {
  const panes = new Map<string, Watched>()

  function drop(paneId: string) {
    clearTimeout(panes.get(paneId)?.timer)
    panes.delete(paneId)
  }

  async function look(paneId: string, { provider, accountId, name, tail, loginBefore }: Watched, ended: boolean) {
    const token = provider === 'claude' ? findLoginToken(tail, ended) : undefined
    const done = provider === 'claude' ? token : ![undefined, loginBefore].includes(codexLogin(accountId))
    if (!done) return
    drop(paneId)
    try {
      if (token) await storeToken(accountId, token)
      tell(paneId, `✓ Вход в аккаунт «${name}» сохранён. Эту панель можно закрыть.`, true)
      onSignedIn()
    } catch (error) {
      tell(paneId, `Вход в аккаунт «${name}» не сохранён: ${userMessage(error)}`, false)
    }
  }

  return {
    notePaneSpawn(paneId: string, watch: LoginWatch | undefined): void {
      drop(paneId)
      if (!watch) return
      const loginBefore = watch.provider === 'codex' ? codexLogin(watch.accountId) : undefined
      panes.set(paneId, { ...watch, tail: '', loginBefore })
    },

    feedPaneOutput(paneId: string, data: string): void {
      const pane = panes.get(paneId)
      if (!pane) return
      if (pane.provider === 'claude') {
        pane.tail = (pane.tail + data).slice(-TAIL_LENGTH - data.length)
        void look(paneId, pane, false)
        return
      }
      pane.timer ??= setTimeout(() => {
        pane.timer = undefined
        void look(paneId, pane, false)
      }, CODEX_CHECK_MS).unref()
    },

    forgetPane(paneId: string): void {
      const pane = panes.get(paneId)
      if (pane) void look(paneId, pane, true)
      drop(paneId)
    },
  }
}

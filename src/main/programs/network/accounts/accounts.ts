import { randomBytes } from 'node:crypto'
import { statSync } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Keychain } from '#desktop'
import { codexLoginFile, NO_KEYCHAIN, openText, sealText } from '#main/base/platform'
import type { Result } from '#shared/base'
import { PRIVATE_FOLDER } from '#shared/platform'
import { HARNESS_CAPS, programCommand } from '#shared/programs/harness'
import type { AccountPatch, AccountProvider, ProviderAccount } from '#shared/programs/network'
import { type NetAccount, type PolicyFile, proxyIdIn } from '../policy-file.ts'
import { cleanName } from '../proxies.ts'
import { bringConversations, holdsConversations, shareCodexSetup } from './codex-homes.ts'
import { isLoginToken } from './login-token.ts'
import { otherSignIn, withoutUnaskedKey } from './other-sign-in.ts'
import { builtinSignIn, codexSignIn } from './sign-ins.ts'

/** The argument by which each program signs in. */
const LOGIN: Readonly<Record<AccountProvider, string>> = { claude: 'setup-token', codex: 'login' }

/** An account may have been removed by mistake. */
const ASIDE_MS = 30 * 86_400_000

interface Login {
  env: Record<string, string>
  settingsEnv: Record<string, string>
  apiKeyHelper?: ''
}

/** Where the program starts. */
interface LoginPlace {
  cwd?: string
  /** In which it can ask the user. */
  hasTerminal?: boolean
}

export const signsIn = ({ provider }: NetAccount, command: string): boolean =>
  command.trim().endsWith(` ${LOGIN[provider]}`)

/** The user's accounts of the agent programs. A Claude account is a token; a Codex account is a home of its own. */
export function createAccounts(file: PolicyFile, keychain: Keychain, folder: string) {
  const getAccount = (id: string) => file.read().accounts.find((account) => account.id === id)
  const folderOf = (id: string) => join(folder, 'accounts', id.replace(/[^\w.-]/g, '_'))
  const codexHomeFor = (id: string) => join(folderOf(id), 'codex')
  const tokenOf = ({ secret }: NetAccount) => (secret ? openText(keychain, secret) : undefined)
  const codexLogin = (id: string) => statSync(codexLoginFile(codexHomeFor(id)), { throwIfNoEntry: false })?.mtimeMs

  async function putAside(home: string) {
    // The panes go on in the main account, and find their conversations there.
    await bringConversations(join(home, 'codex'))
    const stamp = new Date().toISOString().replace(/[:.]/g, '-')
    const to = join(folder, 'removed-accounts', `${basename(home)}-${stamp}`)
    try {
      await mkdir(dirname(to), { recursive: true, mode: PRIVATE_FOLDER })
      await rename(home, to)
    } catch (error) {
      console.error('[network] папка удалённого аккаунта осталась на месте:', error)
      // It is on no list any more, so nothing would ever remove the login.
      await rm(codexLoginFile(join(home, 'codex')), { force: true })
    }
  }

  return {
    getAccount,
    codexHomeFor,
    codexLogin,
    listAccountsSync: (): readonly NetAccount[] => file.read().accounts,

    /**
     * Brings conversations that went aside with accounts, and removes what was put aside a month ago: it still signs
     * in to the account.
     */
    async tidyRemoved(now = Date.now()): Promise<void> {
      const removed = join(folder, 'removed-accounts')
      for (const name of await readdir(removed).catch(() => [])) {
        const home = join(removed, name, 'codex')
        await bringConversations(home)
        const day = /\d{4}-\d\d-\d\d(?=T[\d-]+Z$)/.exec(name)?.[0] ?? now
        if (now - new Date(day).getTime() < ASIDE_MS || (await holdsConversations(home))) continue
        await rm(join(removed, name), { recursive: true, force: true })
      }
    },

    /** Before a program starts on the account: whatever the user has set up since comes along. */
    async prepare({ id, provider, builtin }: NetAccount): Promise<void> {
      if (provider === 'codex' && !builtin) await shareCodexSetup(codexHomeFor(id))
    },

    /** What makes a program use the account; nothing while nobody is signed in to it. */
    async loginOf(account: NetAccount, { cwd, hasTerminal }: LoginPlace = {}): Promise<Login | undefined> {
      if (account.builtin) {
        const isUnasked = account.provider === 'claude' && !hasTerminal
        return { env: isUnasked ? await withoutUnaskedKey(cwd) : {}, settingsEnv: {} }
      }
      if (account.provider === 'codex') {
        if (codexLogin(account.id) === undefined) return undefined
        return { env: { CODEX_HOME: codexHomeFor(account.id) }, settingsEnv: {} }
      }
      const token = tokenOf(account)
      if (!token) return undefined
      const emptied = await otherSignIn(cwd)
      return { env: { ...emptied, CLAUDE_CODE_OAUTH_TOKEN: token }, settingsEnv: emptied, apiKeyHelper: '' }
    },

    async viewOf(account: NetAccount): Promise<ProviderAccount> {
      const { secret: _secret, signedOut, ...view } = account
      if (view.builtin) return { ...view, ...(await builtinSignIn(view.provider)) }
      if (view.provider === 'codex') return { ...view, ...(await codexSignIn(codexHomeFor(view.id))) }
      return { ...view, ready: tokenOf(account) !== undefined && !signedOut }
    },

    async addAccount(provider: AccountProvider, name: string): Promise<string> {
      const id = `${provider}:${randomBytes(6).toString('hex')}`
      if (provider === 'codex') await shareCodexSetup(codexHomeFor(id))
      const named = cleanName(name) || HARNESS_CAPS[provider].short
      await file.change(({ accounts }) =>
        accounts.push({ id, provider, name: named, builtin: false, proxyId: '', strict: false }),
      )
      return id
    },

    updateAccount: (id: string, { name = '', proxyId, strict }: AccountPatch) =>
      file.change((next) => {
        const account = next.accounts.find((each) => each.id === id)
        if (!account) return false
        if (!account.builtin) account.name = cleanName(name) || account.name
        if (proxyId !== undefined) account.proxyId = proxyIdIn(next, proxyId)
        account.strict = strict ?? account.strict
        return true
      }),

    async removeAccount(id: string): Promise<boolean> {
      const account = getAccount(id)
      if (!account || account.builtin) return false
      // First: as long as it is listed, a removal that was cut off can be repeated.
      if (account.provider === 'codex') await putAside(folderOf(id))
      return file.change((next) => {
        next.accounts = next.accounts.filter((each) => each.id !== id)
        if (next.policy.claudeAccountId === id) next.policy.claudeAccountId = ''
        return true
      })
    },

    setAccountToken(id: string, pasted: string) {
      // The program that prints it breaks it into lines, and the field it is pasted into makes blanks of these.
      const token = pasted.replace(/\s/g, '')
      return file.change(({ accounts }): Result<object> => {
        const account = accounts.find((each) => each.id === id && each.provider === 'claude' && !each.builtin)
        if (!account) return { ok: false, error: 'Аккаунт не найден' }
        if (!isLoginToken(token)) {
          return {
            ok: false,
            error: 'Это не токен Claude Code: нужен тот, что печатает «claude setup-token» (sk-ant-oat…)',
          }
        }
        if (!keychain.available()) return { ok: false, error: NO_KEYCHAIN }
        account.secret = sealText(keychain, token)
        delete account.signedOut
        return { ok: true }
      })
    },

    /** Whether the vendor took the account's token when it was last asked. */
    async noteLogin(id: string, works: boolean): Promise<void> {
      if (!getAccount(id)?.secret || !getAccount(id)?.signedOut === works) return
      await file.change(({ accounts }) => {
        const account = accounts.find((each) => each.id === id)
        if (account) account.signedOut = works ? undefined : true
      })
    },

    loginCommand(id: string, commands: { claudeCmd: string; codexCmd: string }) {
      const account = getAccount(id)
      if (!account || account.builtin) return null
      const command = programCommand(account.provider, commands).trim() || account.provider
      return { command: `${command} ${LOGIN[account.provider]}`, title: `Вход: ${account.name}` }
    },
  }
}

export type Accounts = ReturnType<typeof createAccounts>

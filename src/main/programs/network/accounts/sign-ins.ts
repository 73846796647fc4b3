// What the agent programs' own files tell of who is signed in.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { claudeConfigJson, claudeHome, codexHome, codexLoginFile } from '#main/base/platform'
import { idOrNothing, objectOnly, objectOrEmpty, parsedOrNothing } from '#shared/base'
import { platform } from '#shared/platform'
import type { AccountProvider } from '#shared/programs/network'

export interface SignIn {
  ready: boolean
  email?: string
}

interface ClaudeOauth {
  accessToken?: string
  expiresAt?: number
  refreshToken?: string
  refreshTokenExpiresAt?: number
}

/** A damaged file signs nobody in. */
const parsed = (text: string | null): Record<string, unknown> => objectOrEmpty(parsedOrNothing(text ?? ''))

const textOf = (path: string) => readFile(path, 'utf8').catch(() => null)

/** The subscription sign-in that Claude Code keeps in this home. */
export async function readClaudeOauth(home: string): Promise<ClaudeOauth | null> {
  const text = (await textOf(join(home, '.credentials.json'))) ?? (await platform.readClaudeCredentials(home))
  return objectOnly(parsed(text).claudeAiOauth) ?? null
}

export async function codexSignIn(home: string): Promise<SignIn> {
  const text = await textOf(codexLoginFile(home))
  const claims = idOrNothing(objectOrEmpty(parsed(text).tokens).id_token)?.split('.')[1] ?? ''
  return { ready: text !== null, email: idOrNothing(parsed(Buffer.from(claims, 'base64url').toString()).email) }
}

async function claudeSignIn(): Promise<SignIn> {
  const { oauthAccount, primaryApiKey } = parsed(await textOf(claudeConfigJson()))
  const ready = !!primaryApiKey || (await readClaudeOauth(claudeHome())) !== null
  return { ready, email: ready ? idOrNothing(objectOrEmpty(oauthAccount).emailAddress) : undefined }
}

const BUILT_IN: Record<AccountProvider, { read(): Promise<SignIn>; keys: string[] }> = {
  claude: { read: claudeSignIn, keys: ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN'] },
  codex: { read: () => codexSignIn(codexHome()), keys: ['OPENAI_API_KEY', 'CODEX_API_KEY'] },
}

/** The program's own login, or a key in the environment. */
export async function builtinSignIn(provider: AccountProvider): Promise<SignIn> {
  const { read, keys } = BUILT_IN[provider]
  const signIn = await read()
  return { ...signIn, ready: signIn.ready || keys.some((name) => process.env[name]) }
}

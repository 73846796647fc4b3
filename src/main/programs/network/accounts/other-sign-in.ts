import { join } from 'node:path'
import { CLAUDE_TOKEN, claudeConfigJson, claudeHome, keyCommand, readForeignObject } from '#main/base/platform'
import { withDirectLoopback } from '#main/base/processes'
import { claudeSettingsIn } from '#main/programs/sessions'
import { objectOrEmpty, onlyTexts, parsedOrNothing, text } from '#shared/base'
import { orMissing, readTextRetry } from '#shared/platform'
import type { RouterLaunch } from '../router.ts'
import { readClaudeOauth } from './sign-ins.ts'

type Env = Record<string, string>

/** Claude Code prefers a key to a login token, wherever it finds one: in the environment or in the user's settings. */
const KEYS = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN']

/** By these it works at a cloud, with the user's account there, whatever else it is given to sign in. */
const CLOUDS = ['CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CODE_USE_VERTEX', 'CLAUDE_CODE_USE_FOUNDRY']

/** May hold the key of a company's gateway, and goes to whatever address Claude Code uses. */
const HEADERS = 'ANTHROPIC_CUSTOM_HEADERS'

const emptied = (names: readonly string[]): Env => Object.fromEntries(names.map((name) => [name, '']))
const ofVendor = (env: object) => Object.keys(env).filter((name) => name.startsWith('ANTHROPIC_'))

/** For the environment as for the settings of Claude Code. Also a shell's startup files may name a cloud. */
export const WITHOUT_CLOUDS: Readonly<Env> = emptied(CLOUDS)

/** What settings that can't be read may name: another vendor, who would get the token as soon as Claude Code can read them. */
const UNREAD: Readonly<Env> = Object.fromEntries(
  [...KEYS, HEADERS, 'ANTHROPIC_BASE_URL'].map((name) => [name, 'unread']),
)

interface SignInSettings {
  env: Record<string, unknown>
  /** A command that prints a key. Claude Code prefers that one, too. */
  apiKeyHelper?: unknown
}

const signInOf = (settings: unknown): SignInSettings => {
  const { env, apiKeyHelper } = objectOrEmpty(settings)
  return { env: objectOrEmpty(env), ...(apiKeyHelper ? { apiKeyHelper } : {}) }
}

async function settingsOfUser(): Promise<SignInSettings> {
  try {
    const settings = await orMissing(readTextRetry(join(claudeHome(), 'settings.json')))
    return signInOf(parsedOrNothing(settings ?? ''))
  } catch (error) {
    console.error('[accounts] настройки Claude Code не прочитаны:', error)
    return { env: UNREAD }
  }
}

/** Also of the project. */
async function settingsIn(cwd?: string): Promise<SignInSettings> {
  const ofProject = cwd ? await claudeSettingsIn(cwd) : []
  const all = [await settingsOfUser(), ...ofProject.map(signInOf).reverse()]
  return { ...Object.assign({}, ...all), env: Object.assign({}, ...all.map(({ env }) => env)) }
}

/**
 * What would keep Claude Code from an account's login. Where the user has it work at another vendor's, with a key of that
 * one, the address and the models go too: it would send the account's token there.
 */
export async function otherSignIn(cwd?: string): Promise<Env> {
  const { env: set, apiKeyHelper } = await settingsIn(cwd)
  const all = { ...process.env, ...set }
  // An API key that is only exported may be there for his own scripts.
  const isElsewhere =
    (all.ANTHROPIC_BASE_URL && (all.ANTHROPIC_AUTH_TOKEN || apiKeyHelper)) ||
    (set.ANTHROPIC_BASE_URL && set.ANTHROPIC_API_KEY) ||
    CLOUDS.some((name) => /^(?:1|true|yes|on)$/i.test(String(all[name])))
  // The command's key may be for an address that only the startup files of the user's shells name.
  const addresses = apiKeyHelper ? ['ANTHROPIC_BASE_URL'] : []
  return { ...emptied([...KEYS, ...addresses, ...(isElsewhere ? ofVendor(all) : [])]), ...WITHOUT_CLOUDS }
}

/**
 * Whoever names a proxy in these settings often names there too what goes round it, and that replaces what the environment
 * says. Without this machine among it, his proxy would get the requests to our own services, with their tokens.
 */
export async function directLoopbackIn(cwd?: string): Promise<Env> {
  const { env: set } = await settingsIn(cwd)
  const names = ['NO_PROXY', 'no_proxy']
  if (!names.some((name) => name in set)) return {}
  const all = Object.entries({ ...process.env, ...set })
  const given = all.flatMap(([name, hosts]) => (names.includes(name) ? [[name, text(hosts)]] : []))
  return withDirectLoopback(Object.fromEntries(given), false)
}

/**
 * In a terminal Claude Code asks whether it may use an exported key, and notes the end of an allowed one. Without a
 * terminal it uses any, even a refused one, and the user would pay for what his subscription includes.
 */
export async function withoutUnaskedKey(cwd?: string): Promise<Env> {
  const { ANTHROPIC_API_KEY: key } = process.env
  if (!key || !(await readClaudeOauth(claudeHome()))) return {}
  const { customApiKeyResponses } = (await readForeignObject(claudeConfigJson())) ?? {}
  const isAllowed = onlyTexts(objectOrEmpty(customApiKeyResponses).approved).includes(key.slice(-20))
  const { env: set, apiKeyHelper } = await settingsIn(cwd)
  const all = { ...process.env, ...set }
  // Another vendor must not get the login of his subscription instead. One with a key of its own gets neither.
  const needsKey = all.ANTHROPIC_BASE_URL && !all.ANTHROPIC_AUTH_TOKEN && !apiKeyHelper
  return isAllowed || needsKey ? {} : emptied(['ANTHROPIC_API_KEY'])
}

/**
 * A token in the user's settings would win over the router's in the environment. Ours, which win over his, are written to a
 * file, so they only name a command that prints the router's.
 */
export async function withRouterToken(launch: RouterLaunch, cwd?: string): Promise<RouterLaunch> {
  if (!(await settingsIn(cwd)).env.ANTHROPIC_AUTH_TOKEN) return launch
  const { ANTHROPIC_AUTH_TOKEN: token = '' } = launch.env
  const hidden = { ANTHROPIC_AUTH_TOKEN: '' }
  return {
    ...launch,
    env: { ...launch.env, ...hidden, [CLAUDE_TOKEN]: token },
    settingsEnv: { ...launch.settingsEnv, ...hidden },
    apiKeyHelper: keyCommand(CLAUDE_TOKEN),
  }
}

/**
 * Takes Claude Code away from the vendor at whom the user has it work: another one is to have none of his keys, and knows
 * none of his models. His settings win over the environment, so only what they name is emptied there.
 */
export async function withoutVendor(): Promise<{ env: Env; settingsEnv: Env }> {
  const always = { ...WITHOUT_CLOUDS, [HEADERS]: '' }
  return {
    env: { ...emptied(ofVendor(process.env)), ...always },
    settingsEnv: { ...emptied(ofVendor((await settingsOfUser()).env)), ...always },
  }
}

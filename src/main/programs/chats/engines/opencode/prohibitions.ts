import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { foldersOfCheckout } from '#main/base/trust'
import { opencodeConfigs, readOpencodeFile } from '#main/programs/sessions'
import { isRecord, objectOrEmpty, oneOf } from '#shared/base'
import type { ChatEngineConfig } from '../../engine.ts'
import { managedHome, permissionRules } from './environment.ts'

interface Rule {
  permission: string
  pattern: string
  action: string
}

const actionOf = oneOf(['allow', 'ask'], 'deny')

const rulesIn = (config: unknown): Rule[] =>
  Object.entries(isRecord(config) ? config : { '*': config }).flatMap(([permission, value]) =>
    Object.entries(isRecord(value) ? value : { '*': value }).flatMap(([pattern, action]) =>
      typeof action === 'string' ? [{ permission, pattern: withHome(pattern), action: actionOf(action) }] : [],
    ),
  )

const EDITING = ['write', 'patch', 'multiedit']

/** In the older way, which still holds, tools are switched off. */
function rulesOf({ tools, permission }: Record<string, unknown>): Rule[] {
  const switched = Object.entries(objectOrEmpty(tools)).map(([tool, isOn]) => ({
    permission: EDITING.includes(tool) ? 'edit' : tool,
    pattern: '*',
    action: isOn === false ? 'deny' : 'ask',
  }))
  return [...switched, ...rulesIn(permission)]
}

/** OpenCode itself doesn't start with a file that it can't read. */
function configAt(file: string, env: ChatEngineConfig['env']) {
  const config = readOpencodeFile(file, env)
  if (config || !existsSync(file)) return config ?? {}
  throw new Error(`Сообщение не отправлено: в настройках OpenCode ошибка, и их запреты не прочитать. Исправьте ${file}`)
}

/** What a read-only chat may do at all. */
const IN_READ_ONLY = permissionRules(true).flatMap(({ permission, action }) => (action === 'allow' ? permission : []))

/** In its configuration OpenCode does this itself. */
const withHome = (pattern: string) => pattern.replace(/^(?:~(?=\/|$)|\$HOME)/, () => homedir())

/** What a chat needs although its user forbids all tools, or all folders beside the project. */
function exceptions({ addDirs = [] }: ChatEngineConfig): Rule[] {
  // Long results of commands are kept there for the model.
  const places = [...addDirs, join(managedHome(), 'data', 'opencode', 'tool-output')]
  return [
    { permission: 'yelto_team_*', pattern: '*', action: 'ask' },
    ...places.map((place) => ({ permission: 'external_directory', pattern: join(place, '*'), action: 'ask' })),
  ]
}

/**
 * What the user's own OpenCode is forbidden holds in chats too, also with full access. What he has allowed there is asked
 * here, and answered by the rights of the chat.
 */
export async function prohibitions(config: ChatEngineConfig): Promise<Rule[]> {
  const { cwd, env, trusted, readOnly } = config
  const folders = trusted ? (await foldersOfCheckout(cwd)).reverse() : []
  const configs = opencodeConfigs(env, true, folders).map((file) => configAt(file, env))
  // Those of the agent that works here count more, wherever they stand. "mode" is its older name.
  const ofAgent = configs.flatMap(({ agent, mode }) =>
    [agent, mode].map((all) => objectOrEmpty(objectOrEmpty(all).build)),
  )
  const rules = [...configs, ...ofAgent].flatMap(rulesOf)
  const forbids = ({ action }: Rule) => action === 'deny'
  if (!rules.some(forbids)) return []
  if (readOnly) {
    return IN_READ_ONLY.flatMap((permission) =>
      rules
        .filter((rule) => [permission, '*'].includes(rule.permission))
        .map((rule) => ({ ...rule, permission, action: forbids(rule) ? 'deny' : 'allow' })),
    )
  }
  return rules.flatMap((rule) => {
    if (!forbids(rule)) return { ...rule, action: 'ask' }
    const isForAll = rule.pattern === '*' && ['*', 'external_directory'].includes(rule.permission)
    return isForAll ? [rule, ...exceptions(config)] : rule
  })
}

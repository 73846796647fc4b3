import { join } from 'node:path'
import { foldersOfCheckout } from '#main/base/trust'
import { opencodeSettings, readOpencodeFile } from '#main/programs/sessions'
import { isRecord } from '#shared/base'
import type { ChatEngineConfig } from '../../engine.ts'

interface Rule {
  permission: string
  pattern: string
  action: string
}

const rulesIn = (config: unknown): Rule[] =>
  Object.entries(isRecord(config) ? config : { '*': config }).flatMap(([permission, value]) =>
    Object.entries(isRecord(value) ? value : { '*': value }).flatMap(([pattern, action]) =>
      typeof action === 'string' ? [{ permission, pattern, action }] : [],
    ),
  )

/**
 * What the user's own OpenCode is forbidden holds in chats too, also with full access. What he has allowed there is asked
 * here, and answered by the rights of the chat.
 */
export async function prohibitions({ cwd, env, trusted, readOnly }: ChatEngineConfig): Promise<Rule[]> {
  const folders = [opencodeSettings(env), ...(trusted ? (await foldersOfCheckout(cwd)).reverse() : [])]
  const files = folders.flatMap((folder) => ['opencode.json', 'opencode.jsonc'].map((name) => join(folder, name)))
  const rules = files.flatMap((file) => rulesIn(readOpencodeFile(file)?.permission))
  const forbids = ({ action }: Rule) => action === 'deny'
  if (readOnly) return rules.filter(forbids)
  return rules.some(forbids) ? rules.map((rule) => (forbids(rule) ? rule : { ...rule, action: 'ask' })) : []
}

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { CLAUDE_HOOK, claudeHome, codexConfig, codexHome, readForeignObject } from '#main/base/platform'
import { versionsAndNotes } from '#main/base/trust'
import { listOrEmpty, objectOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'
import type { ChatEngineId } from '#shared/programs/chats'

const hasHooks = (settings?: Record<string, unknown>): boolean =>
  Object.values(objectOrEmpty(settings?.hooks))
    .flatMap((entries) => onlyObjects(entries))
    .flatMap((entry) => onlyObjects(entry.hooks))
    .some(({ command }) => !textOrEmpty(command).includes(CLAUDE_HOOK))

async function ofClaude(home: string) {
  const [settings, installed] = await Promise.all([
    readForeignObject(join(home, 'settings.json')),
    readForeignObject(join(home, 'plugins/installed_plugins.json')),
  ])
  const enabled = Object.entries(objectOrEmpty(settings?.enabledPlugins)).filter(([, isOn]) => isOn === true)
  const folders = enabled.flatMap(([name]) => onlyObjects(objectOrEmpty(installed?.plugins)[name]))
  const startsSome = folders.some(({ installPath }) =>
    ['hooks', '.mcp.json'].some((name) => existsSync(join(textOrEmpty(installPath), name))),
  )
  return { hooks: hasHooks(settings), plugins: startsSome && 'программы ваших плагинов' }
}

async function ofCodex(home: string) {
  const config = codexConfig(home)
  const hooks = await readForeignObject(join(home, 'hooks.json'))
  const hasPlugins = onlyObjects(Object.values(objectOrEmpty(config.plugins))).some(({ enabled }) => enabled !== false)
  // The program that Codex runs after a turn, `notify`, is the older form of a hook.
  const hasNotify = listOrEmpty(config.notify).length > 0
  return { hooks: hasNotify || hasHooks(config) || hasHooks(hooks), plugins: hasPlugins && 'ваши плагины' }
}

/**
 * What the user himself has an agent program start in the folder where it works. It would obey a stranger's project there, so
 * it waits for his trust too.
 */
export async function ownPrograms(engine: ChatEngineId): Promise<string[]> {
  if (engine === 'opencode') return []
  const { hooks, plugins } = await (engine === 'claude' ? ofClaude(claudeHome()) : ofCodex(codexHome()))
  return [hooks && 'ваши хуки', plugins].filter((name) => name !== false)
}

/** What a chat or a task needs the user's trust in a project for, beside its settings for agent programs. */
export const waitsForTrust = async (engine: ChatEngineId, folder: string): Promise<string[]> => [
  ...(await ownPrograms(engine)),
  ...(await versionsAndNotes(folder)),
]

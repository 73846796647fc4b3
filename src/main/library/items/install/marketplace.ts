import { configuration } from '#main/base/platform'
import type { ClaudeRun } from '../claude-program.ts'
import { commandLine } from '../recipe.ts'
import type { InstallLog } from './install-log.ts'
import { Refusal, type Report, stopped, tailOf } from './outcome.ts'

/** The maker's own marketplace in Claude Code, which every plugin is looked for in first. */
const YELTO_MARKETPLACE = 'yelto'

/** Claude Code speaks to some users in their own language. `\b` knows no Cyrillic letters. */
export const looksAlreadyThere = (text: string): boolean =>
  /already\s+(exists|added|configured|installed)/i.test(text) || /уже\s+(есть|добавлен|установлен)/i.test(text)

/** The marketplaces to try for a plugin, in this order. */
export function marketplacesOf(own: string | undefined): string[] {
  const ours = configuration.pluginMarketplace ? [YELTO_MARKETPLACE] : []
  return own && own !== YELTO_MARKETPLACE ? [...ours, own] : [YELTO_MARKETPLACE]
}

interface Running {
  run(args: readonly string[], onLine: (line: string) => void): Promise<ClaudeRun>
  report: Report
  signal: AbortSignal
}

/** Makes the maker's marketplace known to Claude Code, once in the life of the application. */
export function createMarketplace(log: InstallLog) {
  let ready = false
  return async (itemId: string, { run, report, signal }: Running): Promise<void> => {
    if (ready || !configuration.pluginMarketplace) return
    report('marketplace', 'Проверяем каталог плагинов YeltoCode…')
    const args = ['plugin', 'marketplace', 'add', configuration.pluginMarketplace]
    const { code, stdout, stderr, killed } = await run(args, (line) => report('marketplace', line))
    ready = code === 0 || looksAlreadyThere(`${stdout}\n${stderr}`)
    await log.add({
      action: 'marketplace',
      itemId,
      scope: 'user',
      cmd: commandLine(args),
      exitCode: code,
      stderrTail: ready ? undefined : tailOf(stderr),
    })
    if (killed) throw stopped(signal)
    if (!ready) throw new Refusal('failed', 'не удалось подключить каталог плагинов YeltoCode', tailOf(stderr))
  }
}

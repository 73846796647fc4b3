import { programVersion } from '#main/base/platform'
import { withDeadline } from '#shared/base'

const EXIT_WAIT_MS = 10_000
/** The programs are large and slow at their first start, and a missed version would choose the wrong protocol. */
const VERSION_TIMEOUT_MS = 20_000
/** The code with which the Windows command interpreter reports a command that it cannot find. */
const COMMAND_NOT_FOUND = 9009

export const askVersion = (path: string, env: Record<string, string>) =>
  programVersion(path, { env, timeoutMs: VERSION_TIMEOUT_MS })

export async function exitOf(program: { exited: Promise<unknown> } | undefined, who: string): Promise<void> {
  await withDeadline(program?.exited, EXIT_WAIT_MS, () => {
    throw new Error(`${who} ещё завершает предыдущий процесс`)
  })
}

/** Windows reports a missing command in its own code page, which reads as replacement characters. */
export function notFoundText(who: string, code: number | null, stderr: string): string | undefined {
  if (code !== COMMAND_NOT_FOUND && !stderr.includes('\uFFFD\uFFFD')) return undefined
  return `${who} не найден или не запускается (${code ?? '?'}). Проверьте установку CLI`
}

export function startupErrorText(code: number | null, stderr: string, who: string): string {
  // Behind its reason, such as a setting that it no longer knows, Codex tells where in its own code that was found.
  const [reason = ''] = stderr.split(/\s*Stack backtrace:/)
  return notFoundText(who, code, stderr) ?? `${who} завершился (${code ?? '?'})${reason && `: ${reason}`}`
}

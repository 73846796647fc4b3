import { HARNESS_CAPS } from '#shared/programs/harness'
import type { Provider } from './arguments.ts'
import type { EngineOutcome } from './run.ts'

type Failure = Extract<EngineOutcome, { ok: false }>

const REASONS: Readonly<Record<Failure['code'], string>> = {
  'no-cli': 'не найден в системе — выбери другой движок YeltoAgent в настройках или установи CLI',
  timeout: 'не ответил за отведённое время',
  empty: 'вернул пустой ответ',
  failed: 'не отработал',
}

/** For the application's own agent. */
export function engineFailureText(engine: Provider, code: Failure['code'], detail?: string): string {
  const withDetail = detail && (code === 'empty' || code === 'failed')
  return `${HARNESS_CAPS[engine].label} ${REASONS[code]}${withDetail ? `: ${detail}` : ''}`
}

/** Said when a task goes on in Codex. */
export const CODEX_FALLBACK_NOTICE = 'Доступ к Claude Code отключён организацией. Передаю задачу Codex.'

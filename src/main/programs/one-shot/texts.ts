import { failureText, HARNESS_CAPS, programFailure } from '#shared/programs/harness'
import type { Provider } from './arguments.ts'
import { claudeAccessDisabled } from './refusals.ts'
import type { EngineOutcome } from './run.ts'

type Failure = Extract<EngineOutcome, { ok: false }>

const REASONS: Readonly<Record<Failure['code'], string>> = {
  'no-cli': 'не найден в системе — выберите другой движок YeltoAgent в настройках или установите CLI',
  timeout: 'не ответил за отведённое время',
  empty: 'вернул пустой ответ',
  failed: 'не отработал',
}

/** A program's own words for its failure, or ours where it is one that the user can do something about. */
export function inUsersWords(engine: Provider, said: string): string {
  const failure = claudeAccessDisabled(said) ? undefined : programFailure(said, Date.now())
  return failure ? failureText(engine, failure) : said
}

/** For the application's own agent. */
export function engineFailureText(engine: Provider, code: Failure['code'], detail?: string): string {
  const known = inUsersWords(engine, detail ?? '')
  if (known !== (detail ?? '')) return known
  const withDetail = detail && (code === 'empty' || code === 'failed')
  return `${HARNESS_CAPS[engine].label} ${REASONS[code]}${withDetail ? `: ${detail}` : ''}`
}

/** Said when a task goes on in Codex. */
export const CODEX_FALLBACK_NOTICE = 'Доступ к Claude Code отключён организацией. Передаю задачу Codex.'

import { ToolError } from '#main/base/rpc'
import type { BrowserRuns } from '#main/browser/runs'
import type { BrowserRunRecord } from '#shared/browser'
import type { BrowserCall, BrowserTool } from './browser-call.ts'
import { flag, list, object, tabId, text } from './schema.ts'

const WAIT_MS = 90_000

function outcomeOf({ id, state, answer, message, steps, evidence = [] }: BrowserRunRecord): string {
  if (state === 'running') {
    return `Задача ещё идёт (${steps} шагов): ${message}\nНе трогай вкладку. Подождать дальше: browser_run с runId=${id}.`
  }
  if (state === 'cancelled') return 'Задачу остановили. Если это был не ты, то человек: не доделывай её, а спроси его.'
  if (state !== 'completed') {
    return `Не подтверждено, что задача выполнена: ${message}\nСделано шагов: ${steps}. Посмотри browser_snapshot и доделай остальное сам. Заказ или отправка могли уже пройти: если по странице этого не понять, не повторяй их, а спроси человека.`
  }
  return [`Готово: ${answer}`, ...evidence.map(({ quote }) => `На странице: «${quote}»`)].join('\n')
}

/** Of a new tab that the run has followed the agent hears nowhere else. */
const withTab = (text: string, { activeTabId }: BrowserRunRecord): string =>
  activeTabId ? `${text}\nЗадача перешла в новую вкладку: tabId=${activeTabId}` : text

const reportOf = (run: BrowserRunRecord): string => withTab(outcomeOf(run), run)

/** Offered once the user has set up a model that decides on pages. */
export function runTool(runs: BrowserRuns['runs']): BrowserTool {
  async function run(call: BrowserCall): Promise<string> {
    const { args, caller, paneId, signal } = call
    const { runId, stop, tabId: _tab, ...request } = args
    try {
      if (typeof runId === 'string' && stop === true) {
        const run = await runs.wait(runId, caller.paneId, 0)
        if (run.state === 'completed') return reportOf(run)
        await runs.stop(runId, caller.paneId)
        return withTab('Задача остановлена.', run)
      }
      call.refuseWhileHumanWorks()
      const known = typeof runId === 'string' && runId
      const id = known || (await runs.start(paneId, call.tabId, caller.paneId, request)).id
      const giveUp = () => void runs.stop(id, caller.paneId).catch(() => {}) // it has ended
      signal.addEventListener('abort', giveUp, { once: true })
      if (signal.aborted) giveUp()
      try {
        return reportOf(await runs.wait(id, caller.paneId, WAIT_MS))
      } finally {
        signal.removeEventListener('abort', giveUp)
      }
    } catch (error) {
      throw error instanceof ToolError ? error : new ToolError('bad_request', (error as Error).message)
    }
  }

  return {
    name: 'browser_run',
    description:
      'Поручает короткую задачу на открытой странице быстрой модели: заполнить форму, найти и открыть. Возвращает итог, когда он проверен.',
    inputSchema: object({
      goal: text('Что должно получиться, одной фразой'),
      steps: list({ type: 'string' }, 'Короткие команды по порядку, если знаешь путь'),
      inputs: {
        type: 'object',
        additionalProperties: { type: 'string' },
        description: 'Что вписать, по подписи поля. Без паролей и ключей',
      },
      expectedText: text('Текст, который появится на странице в конце'),
      runId: text('Задача, которую ещё ждёшь'),
      stop: flag('Остановить её'),
      tabId,
    }),
    run,
  }
}

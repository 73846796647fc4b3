// What an agent does in the page of its tab.

import { readFile } from 'node:fs/promises'
import { ToolError } from '#main/base/rpc'
import type { ActionResult, PageFacts, SnapshotResult } from '#main/browser/automation'
import { numberOnly } from '#shared/base'
import { readableUrl } from '#shared/browser'
import type { BrowserCall, BrowserTool } from './browser-call.ts'
import { choice, count, flag, list, object, ref, tabId, text } from './schema.ts'

/** Longer values fill the model's memory without helping it. */
const VALUE_LENGTH = 20_000
const WAIT_SECONDS = 10
const LOG_LINES = 60

export const pageLine = ({ title, url }: PageFacts) => `Страница: ${title ? `${title} — ` : ''}${readableUrl(url)}`

const NOTHING = 'Текста на странице нет: она пуста, или это картинка или PDF — посмотри browser_screenshot.'

function snapshotText({ text: lines, omitted, ...page }: SnapshotResult, from = 0, within = ''): string {
  if (!lines && from === 0) return `${pageLine(page)}\n${NOTHING}`
  const next = from + lines.split('\n').length
  const how = within ? `с ref=${within} и from=${next}` : `с from=${next}; только часть страницы: с ref`
  const more = `…и ещё строк: ${omitted}. Дальше: browser_snapshot ${how}`
  return [pageLine(page), lines, ...(omitted > 0 ? [more] : [])].join('\n')
}

/** A new document makes the known refs useless, so its snapshot comes at once. The page of a closed tab has no driver. */
async function outcome(call: BrowserCall, result: ActionResult): Promise<string> {
  if (result.closed) return 'Готово. Окно закрылось само — продолжай в своей вкладке: browser_snapshot.'
  const page = result.navigated ? snapshotText(await call.driver.snapshot()) : `Готово. ${pageLine(result)}`
  return [...(result.remarks ?? []), page].join('\n')
}

const cut = (value: string) =>
  value.length > VALUE_LENGTH ? `${value.slice(0, VALUE_LENGTH)}…\n(обрезано, всего символов: ${value.length})` : value

function logLines({ tabs, paneId, tabId, args }: BrowserCall): string {
  const { pages = [], messages = [], dropped = 0 } = tabs.logFor(paneId, tabId) ?? {}
  // Not that of the last message: a page that has written nothing must not answer for the errors of the one before.
  const page = pages.at(-1)?.page ?? 0
  const wanted = messages.filter((entry) => args.errorsOnly !== true || entry.level === 'error')
  const lines = wanted.slice(-LOG_LINES).map(({ level, text, source, line, ...entry }) => {
    const place = source && ` (${source}${line ? `:${line}` : ''})`
    return `${entry.page === page ? '' : '[прошлая страница] '}${level}: ${text}${place}`
  })
  const missing = dropped + wanted.length - lines.length
  return cut([...(missing > 0 ? [`…раньше было ещё: ${missing}`] : []), ...lines].join('\n') || 'Записей нет.')
}

const CLICKS = ['click', 'double', 'right', 'hover'] as const

function clickAs({ driver, args }: BrowserCall, element: string): Promise<ActionResult> {
  if (args.how === 'hover') return driver.hover(element)
  return driver.click(element, { double: args.how === 'double', button: args.how === 'right' ? 'right' : 'left' })
}

export const PAGE_TOOLS: readonly BrowserTool[] = [
  {
    name: 'browser_navigate',
    description:
      'Открывает адрес в твоей вкладке, ждёт загрузки и возвращает снимок страницы. Понимает и localhost:3000, и поисковый запрос.',
    inputSchema: object({ url: text('Адрес или запрос'), tabId }, ['url']),
    async run(call) {
      await call.navigate(call.text('url'))
      return snapshotText(await call.driver.snapshot())
    },
  },
  {
    name: 'browser_snapshot',
    description:
      'Снимок страницы текстом: строка на элемент, в конце ссылка (e12) для других инструментов. Большую страницу читай по частям, с ref или from.',
    inputSchema: object({
      ref: text('Только внутри этого элемента'),
      from: count('С какой строки читать дальше'),
      tabId,
    }),
    annotations: { readOnlyHint: true },
    async run(call) {
      const from = Math.max(0, numberOnly(call.args.from) ?? 0)
      const within = call.text('ref')
      return snapshotText(await call.driver.snapshot({ ref: within || undefined, from }), from, within)
    },
  },
  {
    name: 'browser_click',
    description: 'Нажимает на элемент, как человек мышью.',
    inputSchema: object(
      {
        ref,
        how: choice(CLICKS, 'hover — только навести. По умолчанию click'),
        agree: flag('Согласиться, если страница переспросит (confirm). Иначе ответом будет «нет»'),
        answer: text('Ответ, если страница спросит текст (prompt)'),
        tabId,
      },
      ['ref'],
    ),
    async run(call) {
      const promptText = call.text('answer') || undefined
      if (call.args.agree === true || promptText) call.driver.expectDialog({ accept: true, promptText })
      return outcome(call, await clickAs(call, call.text('ref')))
    },
  },
  {
    name: 'browser_type',
    description: 'Вводит текст в поле вместо того, что там было.',
    inputSchema: object(
      {
        ref,
        text: text('Что ввести'),
        submit: flag('Потом нажать Enter'),
        append: flag('Дописать к тому, что есть'),
        slowly: flag('По одной клавише: для полей с подсказками'),
        tabId,
      },
      ['ref', 'text'],
    ),
    async run(call) {
      const { text: typed, submit, append, slowly } = call.args
      if (typed === undefined || typed === null) throw new ToolError('bad_request', 'нужен text: что ввести')
      const how = { submit: submit === true, clear: append !== true, slowly: slowly === true }
      return outcome(call, await call.driver.type(call.text('ref'), String(typed), how))
    },
  },
  {
    name: 'browser_fill_form',
    description: 'Заполняет несколько полей и, если дан submitRef, отправляет форму.',
    inputSchema: object(
      {
        fields: list(
          object({ ref, value: { type: ['string', 'boolean'], description: 'Текст, пункт списка или флажок' } }, [
            'ref',
            'value',
          ]),
          'Поля',
        ),
        submitRef: text('Ссылка кнопки отправки'),
        tabId,
      },
      ['fields'],
    ),
    async run(call) {
      const { fields } = call.args
      if (!Array.isArray(fields) || fields.length === 0)
        throw new ToolError('bad_request', 'нужен fields: список полей {ref, value}')
      return outcome(call, await call.driver.fillForm(fields, call.text('submitRef') || undefined))
    },
  },
  {
    name: 'browser_press_key',
    description: 'Нажимает клавишу на странице: Enter, Escape, Tab, ArrowDown, Control+A.',
    inputSchema: object({ key: text('Клавиша'), tabId }, ['key']),
    run: async (call) => outcome(call, await call.driver.pressKey(String(call.args.key ?? ''))),
  },
  {
    name: 'browser_scroll',
    description: 'Прокручивает страницу или элемент. Только с ref — показывает этот элемент.',
    inputSchema: object({
      ref,
      direction: choice(['up', 'down', 'left', 'right'], 'Куда'),
      amount: count('На сколько пикселей'),
      tabId,
    }),
    async run(call) {
      const [direction, amount] = [call.text('direction') || undefined, numberOnly(call.args.amount)]
      const page = await call.driver.scroll({ ref: call.text('ref') || undefined, direction, amount })
      return outcome(call, page.moved ? page : { ...page, remarks: ['Дальше не прокручивается: это край.'] })
    },
  },
  {
    name: 'browser_drag',
    description: 'Перетаскивает один элемент на другой.',
    inputSchema: object({ fromRef: ref, toRef: ref, tabId }, ['fromRef', 'toRef']),
    run: async (call) => outcome(call, await call.driver.drag(call.text('fromRef'), call.text('toRef'))),
  },
  {
    name: 'browser_wait_for',
    description: 'Ждёт одного из условий: появился текст, исчез элемент, адрес стал таким.',
    inputSchema: object({
      text: text('Текст, который должен появиться'),
      refGone: text('Ссылка элемента, который должен исчезнуть'),
      urlMatches: text('Часть адреса; * — что угодно'),
      seconds: count(`Сколько ждать, по умолчанию ${WAIT_SECONDS}`),
      tabId,
    }),
    annotations: { readOnlyHint: true },
    async run(call) {
      const page = await call.driver.waitFor({
        text: call.text('text') || undefined,
        refGone: call.text('refGone') || undefined,
        urlMatches: call.text('urlMatches') || undefined,
        ms: (numberOnly(call.args.seconds) ?? WAIT_SECONDS) * 1000,
        signal: call.signal,
      })
      // Models know more conditions from other tools; those count for nothing here.
      const hasCondition = ['text', 'refGone', 'urlMatches'].some((name) => call.text(name))
      const waited = hasCondition ? 'Дождался за' : 'Условия не было, прошло'
      return `${waited} ${(page.waitedMs / 1000).toFixed(1)} с. ${pageLine(page)}`
    },
  },
  {
    name: 'browser_eval',
    description: 'Выполняет JavaScript на странице и возвращает значение. Для того, чего нет в снимке.',
    inputSchema: object({ expression: text('Выражение, можно с await'), tabId }, ['expression']),
    async run(call) {
      const { value } = await call.driver.evaluate(String(call.args.expression ?? ''))
      return cut(typeof value === 'string' ? value : (JSON.stringify(value, null, 1) ?? 'undefined'))
    },
  },
  {
    name: 'browser_screenshot',
    description: 'Картинка видимой части страницы: проверить внешний вид. Для действий нужен browser_snapshot.',
    inputSchema: object({ tabId }),
    annotations: { readOnlyHint: true },
    async run(call) {
      const { path } = await call.driver.screenshot()
      const data = (await readFile(path)).toString('base64')
      return {
        content: [
          { type: 'image', data, mimeType: 'image/png' },
          { type: 'text', text: `Файл (временный, для отчёта скопируй): ${path}` },
        ],
      }
    },
  },
  {
    name: 'browser_logs',
    description: 'Консоль страницы и неудачные запросы, новые в конце.',
    inputSchema: object({ errorsOnly: flag('Только ошибки'), tabId }),
    annotations: { readOnlyHint: true },
    run: async (call) => logLines(call),
  },
]

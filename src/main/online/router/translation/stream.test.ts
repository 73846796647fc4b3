import { ReadableStream } from 'node:stream/web'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chunk, sse } from '../test-service.ts'
import { idsForClient } from './ids.ts'
import { pipeStream } from './pipe.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: 10_000 }))
afterEach(() => void vi.useRealTimers())

type Event = { type: string; [field: string]: unknown }

const bodyOf = (pieces: readonly Uint8Array[], end: 'close' | Error = 'close') =>
  new ReadableStream<Uint8Array>({
    pull(controller) {
      const piece = pieces[next++]
      if (piece) controller.enqueue(piece)
      else if (end === 'close') controller.close()
      else controller.error(end)
    },
  })
let next = 0

async function translate(body: ReadableStream<Uint8Array>) {
  next = 0
  let written = ''
  const complete = await pipeStream({
    model: 'm',
    inputTokens: 5,
    callId: idsForClient([]),
    body,
    async write(text) {
      written += text
    },
    signal: new AbortController().signal,
  })
  const events = written.split('\n\n').slice(0, -1)
  return { complete, events: events.map((event): Event => JSON.parse(event.replace(/^event: \w+\ndata: /, ''))) }
}

const bytes = (text: string) => Buffer.from(text)
const translateText = (text: string) => translate(bodyOf([bytes(text)]))
const call = (index: number, piece: object) => ({ tool_calls: [{ index, ...piece }] })

/** Each event in short. */
const inShort = ({ type, index, delta, content_block, error, message, usage }: Event) => {
  const { text, partial_json, stop_reason } = (delta ?? {}) as Record<string, unknown>
  const { name } = (content_block ?? {}) as Record<string, unknown>
  const { input_tokens, output_tokens } = (usage ?? {}) as Record<string, unknown>
  const what = [index, name, text, partial_json, stop_reason, input_tokens, output_tokens]
  if (error) what.push(...Object.values(error as object))
  if (message) what.push((message as { model: string }).model)
  return [type.replace('content_block_', ''), ...what.filter((part) => part !== undefined)].join(' ')
}

const ANSWER = [
  ': ждём\n\n',
  chunk({ role: 'assistant', content: '' }),
  chunk({ content: 'Привет 🦊' }),
  chunk({ content: '!' }),
  chunk(call(0, { id: 'c0', function: { name: 'Read', arguments: '' } })),
  chunk(call(0, { function: { arguments: '{"p":' } })),
  chunk(call(1, { id: 'c1', function: { arguments: '{"q"' } })),
  chunk(call(0, { function: { arguments: '1}' } })),
  chunk({ content: 'потом' }),
  chunk(call(1, { function: { name: 'List', arguments: ':2}' } })),
  chunk(call(2, { id: 'c2', function: { name: 'Now' } })),
  chunk({}, 'tool_calls'),
  sse({ choices: [], usage: { prompt_tokens: 12, completion_tokens: 7 } }),
  sse('[DONE]'),
  chunk({ content: 'нет' }),
].join('')

/** The first call is streamed; what comes beside it waits for its end. */
const EVENTS = [
  'message_start m',
  'ping',
  'ping',
  'start 0',
  'delta 0 Привет 🦊',
  'delta 0 !',
  'stop 0',
  'ping',
  'start 1 Read',
  'delta 1 {"p":',
  'delta 1 1}',
  'stop 1',
  'start 2 List',
  'delta 2 {"q":2}',
  'stop 2',
  'start 3 Now',
  'delta 3 {}',
  'stop 3',
  'start 4',
  'delta 4 потом',
  'stop 4',
  'message_delta tool_use 12 7',
  'message_stop',
]

test('wherever the bytes are cut, and however the lines end, the events are the same', async () => {
  for (const answer of [ANSWER, ANSWER.replaceAll('\n', '\r\n'), ANSWER.replaceAll('\n', '\r')]) {
    const all = bytes(answer)
    for (let cut = 0; cut <= all.length; cut++) {
      const { events, complete } = await translate(bodyOf([all.subarray(0, cut), all.subarray(cut)]))
      expect(complete).toBe(true)
      expect(events.map(inShort), `cut at ${cut}`).toEqual(EVENTS)
    }
    const { events } = await translate(bodyOf([...all].map((byte) => Uint8Array.of(byte))))
    expect(events.map(inShort)).toEqual(EVENTS)
  }
})

const CUT_OFF = 'error api_error Соединение с Yelto Router оборвалось'
const NO_MONEY = 'error billing_error Баланс Yelto Router закончился — пополните в Настройки → Yelto Router'

test.each<[string, ReadableStream<Uint8Array> | string, string]>([
  ['an empty body', '', 'error api_error Yelto Router вернул пустой поток'],
  ['a page of a proxy', '<html>\n\n<body>data: {}</body></html>', `${CUT_OFF} — повторите запрос`],
  ['damaged pieces', sse('{"choices"') + sse('[1]') + sse('null'), `${CUT_OFF} — повторите запрос`],
  ['no end', chunk({ content: 'а' }), `${CUT_OFF} — повторите запрос`],
  ['a break', bodyOf([bytes(chunk({ content: 'а' }))], new Error('сброс')), `${CUT_OFF}: сброс`],
  ['no money left', chunk({ content: 'а' }, 'insufficient_credit'), NO_MONEY],
  ['an interruption', chunk({}, 'interrupted'), 'error api_error Yelto Router прервал ответ модели — повторите запрос'],
  ['an error in words', sse({ error: { message: 'You can only afford 5 tokens' } }) + sse('[DONE]'), NO_MONEY],
  [
    'an error with a code',
    sse({ error: { code: 429, message: 'медленнее' } }),
    'error rate_limit_error Yelto Router ограничил частоту запросов, подождите минуту: медленнее',
  ],
  ['an error of the balance', sse({ error: { message: 'low balance' } }), `${NO_MONEY} (low balance)`],
  ['an end without its empty line', `${chunk({ content: 'а' })}${chunk({}, 'length').trimEnd()}`, 'message_stop'],
  ['only a finish', chunk({}, 'content_filter'), 'message_stop'],
])('%s ends the stream clearly', async (_, body, last) => {
  const { events } = await (typeof body === 'string' ? translateText(body) : translate(body))
  expect(events.map(inShort).at(-1)).toBe(last)
  expect(events.filter(({ type }) => ['error', 'message_stop'].includes(type))).toHaveLength(1)
})

test('a line without an end does not fill the memory', async () => {
  const endless = new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(2 ** 20).fill(65)) })
  const { events } = await translate(endless)
  expect(inShort(events.at(-1)!)).toBe(`${CUT_OFF}: слишком длинная строка ответа`)
})

test('while the model thinks, the client hears of it every five seconds', async () => {
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      vi.setSystemTime(Date.now() + 2000)
      if (Date.now() > 30_000) controller.close()
      else controller.enqueue(bytes(chunk({ reasoning_content: 'хм' })))
    },
  })
  const { events } = await translate(body)
  expect(events.filter(({ type }) => type === 'ping')).toHaveLength(1 + 4)
})

import { expect, test } from 'vitest'
import { estimateInputTokens } from './estimate.ts'
import { requiredServerSearch, toOpenAIRequest } from './request.ts'

const text = (value: string) => ({ type: 'text', text: value })
const image = { type: 'image', source: { type: 'base64', data: 'AAAA' } }
const passedImage = { type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }
const call = { type: 'tool_use', id: 'c1', name: 'Read', input: { p: 1 } }
const passedCall = { id: 'c1', type: 'function', function: { name: 'Read', arguments: '{"p":1}' } }
const result = (fields: object) => ({ type: 'tool_result', tool_use_id: 'c1', ...fields })
const toolMessage = (content: string) => ({ role: 'tool', tool_call_id: 'c1', content })
const pdf = (title?: string) => ({ type: 'document', title, source: { type: 'base64', data: 'x' } })

const passed = (request: object, options = {}) =>
  toOpenAIRequest({ ...request }, { model: 'm', stream: false, ...options })

test.each<[string, string, unknown, unknown[]]>([
  ['thinking is dropped', 'assistant', [{ type: 'thinking', thinking: 'x' }], []],
  [
    'texts of the model run together',
    'assistant',
    [text('а'), text('б'), call],
    [{ role: 'assistant', content: 'аб', tool_calls: [passedCall] }],
  ],
  ['a call alone', 'assistant', [call], [{ role: 'assistant', content: null, tool_calls: [passedCall] }]],
  [
    'results come before the texts around them',
    'user',
    [text('а'), result({ content: 'r' }), text('б')],
    [toolMessage('r'), { role: 'user', content: 'а\nб' }],
  ],
  [
    'pictures of a tool follow it',
    'user',
    [result({ content: [image] }), text('а')],
    [toolMessage('[image]'), { role: 'user', content: [text('Images returned by the tool:'), passedImage, text('а')] }],
  ],
  ['a failed tool', 'user', [result({ is_error: true })], [toolMessage('Tool error: unknown error')]],
  [
    'a tool that was found',
    'user',
    [result({ content: [{ type: 'tool_reference', tool_name: 'T' }] })],
    [toolMessage('Loaded tool: T')],
  ],
  [
    'a picture that cannot be passed',
    'user',
    [{ type: 'image', source: { type: 'file' } }],
    [{ role: 'user', content: '[Картинка не передана: неподдерживаемый источник]' }],
  ],
  [
    'documents',
    'user',
    [pdf('Счёт'), pdf(), { type: 'document', source: { type: 'text', data: 'т' } }],
    [
      {
        role: 'user',
        content: [
          '[Документ «Счёт» не передан: Yelto Router принимает только текст и картинки]',
          '[Документ не передан: Yelto Router принимает только текст и картинки]',
          'т',
        ].join('\n'),
      },
    ],
  ],
  ['an empty turn', 'user', '', []],
  ['rules in the middle', 'system', [text('а'), text(''), text('б')], [{ role: 'system', content: 'а\n\nб' }]],
])('%s', (_, role, content, messages) => {
  expect(passed({ messages: [{ role, content }] }).messages).toEqual(messages)
})

test.each([
  [32_000, 8192, 8192],
  [100, 8192, 100],
  [0, 8192, 8192],
  ['x', undefined, undefined],
  [500, undefined, 500],
])('an output of %s with the ceiling %s is %s', (max_tokens, maxOutput, sent) => {
  expect(passed({ max_tokens }, { maxOutput }).max_tokens).toBe(sent)
})

const own = { name: 'Own', description: 'd', input_schema: { type: 'object' } }
const search = { type: 'web_search_20250305', name: 'web_search' }

test('settings and tools are passed as the service knows them', () => {
  const stop_sequences = ['1', '', '2', '3', '4', '5']
  const tool_choice = { type: 'tool', name: 'Own', disable_parallel_tool_use: true }
  const request = { system: [text('а'), image, text('б')], temperature: 0, top_p: 'x', stop_sequences }
  const sent = passed({ ...request, tools: [own, search, { name: 'Bare' }], tool_choice, top_k: 5 }, { stream: true })
  expect(JSON.parse(JSON.stringify(sent))).toEqual({
    model: 'm',
    messages: [{ role: 'system', content: 'а\n\nб' }],
    stream: true,
    stream_options: { include_usage: true },
    temperature: 0,
    stop: ['1', '2', '3', '4'],
    tools: [
      { type: 'function', function: { name: 'Own', description: 'd', parameters: { type: 'object' } } },
      { type: 'function', function: { name: 'Bare', parameters: { type: 'object', properties: {} } } },
    ],
    tool_choice: { type: 'function', function: { name: 'Own' } },
    parallel_tool_calls: false,
  })
  expect(passed({ tools: [search], tool_choice: { type: 'any' } })).not.toHaveProperty('tool_choice')
})

test.each([
  [[search], undefined, 'web_search'],
  [[search, own], undefined, undefined],
  [[search, own], { type: 'tool', name: 'web_search' }, 'web_search'],
  [[own], undefined, undefined],
])('tools %j with the choice %j need the search %s', (tools, tool_choice, needed) => {
  expect(requiredServerSearch({ tools, tool_choice })).toBe(needed)
})

test('tokens are estimated from texts, pictures and documents', () => {
  expect(estimateInputTokens({})).toBe(1)
  const messages = [{ role: 'user', content: [text('x'.repeat(35)), image] }]
  expect(estimateInputTokens({ messages })).toBe(1610)
  expect(estimateInputTokens({ messages: [{ content: [result({ content: [image, pdf()] })] }] })).toBe(4600)
})

import { expect, test } from 'vitest'
import {
  mergeOpenCodeContent,
  OPENCODE_ROUTER_KEY_ENV,
  ROUTER_DEFAULT_MODEL,
  routerClaudeEnv,
  routerOpenCodeConfig,
} from './agent-env.ts'

const many = Array.from({ length: 60 }, (_, place) => ({ id: `m${place}`, live: place > 0, context: 1000 }))
const listed = (selected: string) =>
  Object.keys(routerOpenCodeConfig(many, selected, '').provider['yelto-router'].models)

test.each([
  [ROUTER_DEFAULT_MODEL, 0],
  ['m0', 0],
  ['m7', 6],
  ['m59', 39],
])('the selected model %s is among the 40 that OpenCode gets', (selected, place) => {
  expect([listed(selected).length, listed(selected).indexOf(selected)]).toEqual([40, place])
})

test("the user's own configuration stays beside the router's", () => {
  const ours = routerOpenCodeConfig([], 'm', 'http://127.0.0.1:7/v1')
  const theirs = { theme: 'x', model: 'own/a', provider: { own: {}, 'yelto-router': { name: 'old' } } }
  expect(JSON.parse(mergeOpenCodeContent(JSON.stringify(theirs), ours))).toMatchObject({
    theme: 'x',
    model: 'yelto-router/m',
    provider: {
      own: {},
      'yelto-router': { name: 'Yelto Router', options: { apiKey: `{env:${OPENCODE_ROUTER_KEY_ENV}}` } },
    },
  })
  for (const junk of [undefined, '[1]', '{']) expect(JSON.parse(mergeOpenCodeContent(junk, ours))).toEqual(ours)
})

test('Claude Code keeps to the limits of the model, and no file gets the token', () => {
  const { env, settingsEnv } = routerClaudeEnv({ port: 7, token: 'bridge', model: 'm', context: 200_000, maxOutput: 0 })
  expect(settingsEnv).toMatchObject({ CLAUDE_CODE_MAX_CONTEXT_TOKENS: '90000', CLAUDE_CODE_MAX_OUTPUT_TOKENS: '8192' })
  expect([env.ANTHROPIC_AUTH_TOKEN, JSON.stringify(settingsEnv).includes('bridge')]).toEqual(['bridge', false])
})

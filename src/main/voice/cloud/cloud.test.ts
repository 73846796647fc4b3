import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SpeechOptions } from '../recogniser.ts'
import { SttSessionManager } from '../sessions/manager.ts'
import { spoken, startSpeechServices } from '../testing.ts'
import { createVoiceService } from './service.ts'

const options: SpeechOptions & { purpose: 'dictation' } = {
  purpose: 'dictation',
  language: 'ru',
  vocabulary: [{ id: 'a', text: 'YeltoCode', aliases: ['елто код'], enabled: true }],
  hints: ['YeltoCode', 'Codex'],
  smartFormat: true,
}

let services: Awaited<ReturnType<typeof startSpeechServices>>
let signedIn: boolean
let economy: boolean
let addresses: { tickets: string; usage: string }
let sessions: SttSessionManager
let told: unknown[][]
const page = { send: (...event: unknown[]) => void told.push(event) }

const texts = (channel: string) =>
  told.flatMap(([name, event]) => (name === channel ? [(event as { text: string }).text] : []))
const states = () => told.flatMap(([name, event]) => (name === 'stt:state' ? [(event as { state: string }).state] : []))

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  services = await startSpeechServices()
  addresses = { tickets: `${services.url}/tickets`, usage: `${services.url}/usage` }
  told = []
  signedIn = true
  economy = false
  const account = { readSession: async () => (signedIn ? { token: 'account-token', account: {} } : undefined) }
  const service = createVoiceService({ addresses, account, economy: () => economy })
  sessions = new SttSessionManager({
    recognisers: service.recognisers,
    ended: (provider, seconds) => void service.reportUsage(provider, seconds),
  })
})
afterEach(async () => {
  sessions.disposeAll()
  await services.close()
  vi.restoreAllMocks()
})

async function dictate(...utterances: string[]) {
  const { sessionId } = await sessions.start(page as never, options)
  for (const [index, utterance] of utterances.entries()) {
    if (index > 0) sessions.vad(page as never, sessionId, false)
    // What has no text when a stream breaks is heard again.
    if (services.breaksAfter < Number.POSITIVE_INFINITY) {
      await vi.waitFor(() => expect(texts('stt:final')).toHaveLength(index))
    }
    for (const piece of utterance.match(/.{1,4}/g) ?? []) {
      sessions.audio(page as never, sessionId, spoken(piece))
      await new Promise((resolve) => setTimeout(resolve, 2))
    }
  }
  const result = await sessions.stop(page as never, sessionId)
  await vi.waitFor(() => expect(services.asked.map(({ path }) => path)).toContain('/usage'))
  return result
}

test.each(['deepgram', 'soniox'] as const)(
  '%s hears speech while it goes on, and gets no other secret',
  async (name) => {
    services.streams = name
    expect(await dictate('elto kod', 'run tests')).toMatchObject({ finals: 2, chars: 17 })
    expect(texts('stt:final')).toEqual(['elto kod', 'run tests'])
    expect(texts('stt:partial')).toContain('run test')
    const stream = services.asked.filter(({ path }) => /listen|websocket/.test(path))
    expect(JSON.stringify(stream)).toContain(`${name}-token`)
    expect(JSON.stringify(stream)).toContain('Codex')
    expect(JSON.stringify(stream)).not.toContain('account-token')
    expect(services.asked.find(({ path }) => path === '/usage')?.body).toContain(`"provider":"${name}"`)
  },
)

test.each(['deepgram', 'soniox'] as const)('%s breaks in mid-sentence: the next one hears all of it', async (name) => {
  services.streams = name
  services.breaksAfter = 14
  await dictate('first', 'second sentence')
  expect(texts('stt:final')).toEqual(['first', 'second sentence.'])
  expect(services.heard.filter((line) => line.startsWith('groq'))).toEqual(['groq second sentence'])
  expect(states()).toEqual(expect.arrayContaining(['listening', 'reconnecting', 'degraded']))
})

test('the economy mode sends whole utterances', async () => {
  economy = true
  await dictate('one two', 'three')
  expect(services.heard).toEqual(['groq one two', 'groq three'])
  expect(texts('stt:final')).toEqual(['one two.', 'three.'])
})

test('what the economy mode makes of a cough is typed nowhere', async () => {
  economy = true
  services.text = ' Продолжение следует...'
  expect(await dictate('cough')).toMatchObject({ finals: 0 })
  expect(texts('stt:final')).toEqual([])
})

test('an answer that breaks off is no silence: the words are heard again', async () => {
  economy = true
  services.halfAnswers = 1
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await dictate('one two')
  expect(services.heard).toEqual(['groq one two', 'groq one two'])
  expect(texts('stt:final')).toEqual(['one two.'])
})

test.each([
  ['without an account', () => (signedIn = false), /Войдите в аккаунт/],
  ['without a service', () => (addresses.tickets = ''), /в этой сборке нет адреса службы/],
])('%s the start says what to do', async (_, arrange, reason) => {
  arrange()
  await expect(sessions.start(page as never, options)).rejects.toThrow(reason)
  expect(sessions.status().sessions).toEqual([])
})

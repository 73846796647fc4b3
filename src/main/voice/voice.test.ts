import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop, type MemoryPage } from '#desktop'
import { testSettings } from '#main/programs/terminals/testing'
import type { AppSettings } from '#shared/programs/settings'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { createVoice } from './index.ts'
import { spoken } from './testing.ts'

let folder: string
let page: MemoryPage
let voice: ReturnType<typeof createVoice>

const hints = () => join(folder, 'hints')

const broadcast = vi.fn()

function start(changes: Partial<AppSettings> = {}) {
  const settings = testSettings(changes)
  voice = createVoice({
    userData: folder,
    settings,
    shell: { broadcast, ui: () => expect.fail('Nothing is said here') },
    account: { readSession: async () => undefined },
  })
  return settings
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'voice-'))
  const program = join(folder, 'whisper-cli')
  // Holds the speech until the test lets it go.
  const script = `echo "$@" > "${hints()}"; while [ ! -e "${folder}/go" ]; do sleep 0.02; done; exit 0`
  writeFileSync(program, `#!/bin/sh\n${script}\n`)
  chmodSync(program, 0o755)
  mkdirSync(join(folder, 'whisper'))
  writeFileSync(join(folder, 'whisper/ggml-base.bin'), 'model')
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const window = createMemoryDesktop().windows.create({ title: '', width: 1, height: 1, backgroundColor: '' })
  page = window.page as MemoryPage
  start()
})
afterEach(() => {
  writeFileSync(join(folder, 'go'), '')
  for (const { run } of voice.quit.kills) run()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

async function begin(options: Record<string, unknown> = {}): Promise<string> {
  const reply = await voice.requests['stt:start'](options, page)
  return 'sessionId' in reply ? reply.sessionId : expect.fail(reply.error)
}
const running = () => voice.requests['stt:status'](page).sessions.length

test.each([
  ['another document', () => page.emit('navigated', { sameDocument: false })],
  ['the end of the page', () => page.window.destroy()],
  ['a new dictation', () => begin()],
  ['a cancelled one', (sessionId: string) => voice.requests['stt:stop'](sessionId, true, page)],
])('%s ends the dictation and its recognition, and no recording stays', async (_, leave) => {
  const sessionId = await begin()
  page.emit('navigated', { sameDocument: true })
  expect(running()).toBe(1)
  voice.requests['stt:audio']({ sessionId, data: spoken('раз') }, page)
  voice.requests['stt:vad']({ sessionId, speaking: false }, page)
  const work = join(folder, 'whisper/sessions')
  await vi.waitFor(() => expect(readdirSync(work)).toHaveLength(1))
  await leave(sessionId)
  await vi.waitFor(() => expect(readdirSync(work)).toEqual([]))
  expect(await voice.requests['stt:stop'](sessionId, false, page)).toEqual({ seconds: 0, chars: 0, finals: 0 })
})

test('a recogniser that was ended by the system hears the recording once more', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const reading = 'for a in "$@"; do [ "$p" = -of ] && out=$a; p=$a; done'
  const script = `[ -e "${hints()}" ] || { touch "${hints()}"; kill -9 $$; }; echo готово > "$out.txt"`
  writeFileSync(join(folder, 'whisper-cli'), `#!/bin/sh\n${reading}\n${script}\n`)
  const sessionId = await begin()
  voice.requests['stt:audio']({ sessionId, data: spoken('раз') }, page)
  expect(await voice.requests['stt:stop'](sessionId, false, page)).toMatchObject({ finals: 1, chars: 6 })
})

test('what a crash left of a recording goes at the next start', async () => {
  const left = join(folder, 'whisper/sessions/speech-1')
  mkdirSync(left, { recursive: true })
  writeFileSync(join(left, 'speech.wav'), 'speech')
  for (const { run } of voice.start) await run()
  expect(readdirSync(join(folder, 'whisper'))).toEqual(['ggml-base.bin'])
})

test('a page reaches no session of another one', async () => {
  const sessionId = await begin()
  const other = createMemoryDesktop().windows.create({ title: '', width: 1, height: 1, backgroundColor: '' }).page
  voice.requests['stt:audio']({ sessionId, data: spoken('раз') }, other)
  expect(await voice.requests['stt:stop'](sessionId, false, other)).toMatchObject({ seconds: 0 })
  expect(running()).toBe(1)
})

test('nothing is installed over a recogniser at work', async () => {
  await begin()
  expect(await voice.requests['whisper:install']('base', page)).toEqual({
    ok: false,
    error: 'Сначала остановите локальное распознавание',
  })
})

test.each<[string, Partial<AppSettings>, string]>([
  ['both', {}, '-l auto .*--prompt YeltoCode, yeltocode.ru, Claude Code, Codex, shop'],
  ['names of the project only', { voiceVocabularyEnabled: false, voiceMixedLanguage: false }, '-l ru .*--prompt shop'],
  ['none', { voiceVocabularyEnabled: false, voiceProjectContext: false }, '-of \\S+$'],
  ['in any language', { voiceMixedLanguage: false, voiceLang: 'auto' }, '-l auto'],
])('hints of the settings: %s', async (_, settings, expected) => {
  start(settings)
  const sessionId = await begin({ contextTerms: ['shop'] })
  voice.requests['stt:audio']({ sessionId, data: spoken('раз') }, page)
  voice.requests['stt:vad']({ sessionId, speaking: false }, page)
  await vi.waitFor(() => expect(readdirSync(folder)).toContain('hints'))
  await vi.waitFor(() => expect(readFileSync(hints(), 'utf8').trim()).toMatch(new RegExp(expected)))
})

test('failures are answers', async () => {
  const { requests } = voice
  expect(await requests['stt:start']({ recognition: 'offline' }, page)).toEqual({ error: 'Неизвестный режим голоса' })
  rmSync(join(folder, 'whisper/ggml-base.bin'))
  expect(await requests['stt:start']({}, page)).toMatchObject({
    code: 'local',
    error: expect.stringMatching(/Положите файл/),
  })
  expect(await requests['tts:test']('')).toEqual({ ok: false, error: 'нет ключа Gemini' })
})

test('what is being said ends when spoken answers are switched off', () => {
  const settings = start()
  broadcast.mockClear()
  settings.adoptSaved({ ...settings.current(), yeltVoiceReply: false })
  expect(broadcast.mock.calls).toEqual([['yelt:say', null]])
})

import { createHash } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ZipFile } from 'yazl'
import { closeServer, listenOn } from '#main/base/http/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import type { SpeechOptions } from '../recogniser.ts'
import { spoken } from '../testing.ts'
import { WhisperAssets, whisperModel } from './assets.ts'
import type { Download, WhisperRelease } from './releases.ts'
import { localWhisperProvider } from './runner.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'Имя Фамилия-'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

/** A program that is called as whisper-cli is; `script` finds the recording in $wav and the place of the text in $out. */
function program(name: string, script: string): string {
  const path = join(folder, name)
  const reading = 'for a in "$@"; do case $p in -f) wav=$a;; -of) out=$a;; esac; p=$a; done'
  writeFileSync(path, `#!/bin/sh\n${reading}\n${script}\n`)
  chmodSync(path, 0o755)
  return path
}

const options: SpeechOptions = { language: 'auto', vocabulary: [], hints: ['Codex', 'shop'], smartFormat: true }

async function recognise(script: string) {
  const events = { partial: vi.fn(), final: vi.fn(), failed: vi.fn() }
  const files = { executable: program('whisper-cli', script), model: join(folder, 'm.bin') }
  const recogniser = await localWhisperProvider(files, join(folder, 'work'))(options, events)
  recogniser.audio(spoken('проверь '))
  recogniser.audio(spoken('сборку'))
  recogniser.endUtterance()
  await vi.waitFor(() => expect(events.final.mock.calls.length + events.failed.mock.calls.length).toBe(1))
  return { text: events.final.mock.calls[0]?.[0], error: events.failed.mock.calls[0]?.[0]?.message }
}

test('the program hears the utterance, gets no letters of the user’s name, and no recording is left', async () => {
  const { text } = await recognise('echo "$@" > ../args; (tail -c +45 "$wav"; echo; echo "[BLANK_AUDIO]") > "$out.txt"')
  expect(text.trim()).toBe('проверь сборку')
  expect(readFileSync(join(folder, 'args'), 'utf8')).toMatch(
    /^-m \.\.\/m\.bin -f speech-\w+\/speech\.wav -l auto [\w -]+ -of speech-\w+\/speech --prompt Codex, shop$/m,
  )
  expect(readdirSync(join(folder, 'work'))).toEqual([])
})

test.each([
  [' Продолжение следует...', ''],
  [' Субтитры сделал DimaTorzok\n Спасибо за просмотр!', ''],
  [' Thank you. Thank you.', ''],
  [' Открой терминал.\n Продолжение следует...', ' Открой терминал.'],
  [' Спасибо за просмотр кода, исправь замечания.', ' Спасибо за просмотр кода, исправь замечания.'],
  [' Thank you, now run the tests.', ' Thank you, now run the tests.'],
])('of %j, which the program writes, the user has said %j', async (output, said) => {
  writeFileSync(join(folder, 'output'), output)
  expect((await recognise('cp ../output "$out.txt"')).text).toBe(said)
})

test.each([
  ['a recording that it could not read', 'exit 0', /не распознал запись/],
  ['a model that it could not open', 'exit 3', /не открыл модель/],
])('%s is a failure, whatever the program says', async (_, script, reason) => {
  expect((await recognise(script)).error).toMatch(reason)
  expect(readdirSync(join(folder, 'work'))).toEqual([])
})

test('without a release of ours the program and the models are the user’s own', async () => {
  const assets = new WhisperAssets(join(folder, 'whisper'), undefined)
  vi.stubEnv('PATH', folder)
  await expect(assets.verify('base')).rejects.toThrow(/Нет программы распознавания whisper-cli/)
  const executable = program('whisper-cli', '')
  await expect(assets.verify('base')).rejects.toThrow(/Положите файл ggml-base\.bin в папку/)
  mkdirSync(assets.root)
  writeFileSync(join(assets.root, 'ggml-base.bin'), 'model')
  expect(await assets.verify('base')).toEqual({ executable, model: join(assets.root, 'ggml-base.bin') })
  expect(await assets.status()).toMatchObject({ supported: false, runtimeReady: true })
  await expect(assets.install('base', () => {})).rejects.toThrow(/только на Windows x64/)
  expect(() => whisperModel('large')).toThrow('Неизвестная модель Whisper')
})

async function zipOf(files: Record<string, string>): Promise<Buffer> {
  const zip = new ZipFile()
  for (const [name, text] of Object.entries(files)) zip.addBuffer(Buffer.from(text), name)
  zip.end()
  return Buffer.concat(await (zip.outputStream as NodeJS.ReadableStream & { toArray(): Promise<Buffer[]> }).toArray())
}

let server: Server | undefined
afterEach(async () => {
  if (server) await closeServer(server)
  server = undefined
})

test('an installation is checked, can be stopped, and repairs damaged files', async () => {
  const archive = await zipOf({
    'Release/whisper-cli.exe': 'program',
    'Release/ggml.dll': 'library',
    'other/file': 'x',
  })
  const contents: Record<string, Buffer> = { '/zip': archive, '/model': Buffer.from('m'.repeat(1000)) }
  let stalls = true
  server = createServer(({ url = '' }, response) => {
    const content = contents[url] ?? Buffer.from('')
    response.writeHead(200, { 'content-length': content.length })
    if (stalls && url === '/model') response.write(content.subarray(0, 10))
    else response.end(content)
  })
  const base = `http://127.0.0.1:${await listenOn(server)}`
  const download = (path: string): Download => {
    const content = contents[path]!
    return { url: base + path, bytes: content.length, sha256: createHash('sha256').update(content).digest('hex') }
  }
  const model = download('/model')
  const release: WhisperRelease = {
    program: download('/zip'),
    executable: 'whisper-cli.exe',
    models: { tiny: model, base: model, small: { ...model, sha256: 'other' } },
  }
  const assets = new WhisperAssets(join(folder, 'whisper'), release)

  const phases: string[] = []
  const stopped = assets.install('base', ({ phase }) => void phases.push(phase))
  await expect(assets.install('tiny', () => {})).rejects.toThrow('Whisper уже скачивается')
  await vi.waitFor(() => expect(existsSync(join(assets.root, 'ggml-base.bin.part'))).toBe(true))
  assets.cancel()
  await expect(stopped).rejects.toThrow('Загрузка остановлена')
  expect(readdirSync(assets.root)).toEqual(['whisper.zip'])

  stalls = false
  await assets.install('base', ({ phase }) => void phases.push(phase))
  expect(new Set(phases)).toEqual(new Set(['runtime', 'model', 'verify']))
  const files = await assets.verify('base')
  expect(readFileSync(files.executable, 'utf8')).toBe('program')
  expect(readdirSync(join(assets.root, 'program'))).toEqual(['ggml.dll', 'whisper-cli.exe'])
  await expect(assets.install('small', () => {})).rejects.toThrow(/контрольной суммой/)

  writeFileSync(files.model, 'x'.repeat(1000))
  await expect(assets.verify('base')).rejects.toThrow(/повреждён/)
  await assets.install('base', () => {})
  expect(readFileSync(files.model, 'utf8')).toBe('m'.repeat(1000))
})

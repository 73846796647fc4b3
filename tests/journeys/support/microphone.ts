import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { Place } from './application.ts'

const HEADER = 44
/** Places in it. */
const RIFF_SIZE = 4
const BYTES_A_SECOND = 28
const DATA_SIZE = 40
const FRAME_S = 0.02
/** A browser under load begins to hear long after it has opened the microphone. */
const SILENCE_S = 4

/** The loudness of a WAV file of single 16-bit samples, every 20 ms. */
export function loudness(wav: Buffer): { rate: number; channels: number; levels: number[] } {
  const [channels, rate] = [wav.readUInt16LE(22), wav.readUInt32LE(24)]
  const sound = wav.subarray(HEADER)
  const frame = Math.round(rate * FRAME_S)
  const levels: number[] = []
  for (let start = 0; (start + frame) * 2 <= sound.length; start += frame) {
    let sum = 0
    for (let at = start; at < start + frame; at++) sum += sound.readInt16LE(at * 2) ** 2
    levels.push(Math.sqrt(sum / frame))
  }
  return { rate, channels, levels }
}

/** A browser whose microphone hears this Russian phrase, once, whenever it is opened. Start with its `env`. */
export function createMicrophone(folder: string, phrase: string) {
  const path = join(folder, 'speech.wav')
  execFileSync('espeak-ng', ['-v', 'ru', '-w', path, phrase])
  const spoken = readFileSync(path)
  const silence = Buffer.alloc(spoken.readUInt32LE(BYTES_A_SECOND) * SILENCE_S)
  const sound = Buffer.concat([spoken.subarray(0, HEADER), silence, spoken.subarray(HEADER)])
  sound.writeUInt32LE(sound.length - 8, RIFF_SIZE)
  sound.writeUInt32LE(sound.length - HEADER, DATA_SIZE)
  writeFileSync(path, sound)
  const browser = join(folder, 'browser-with-microphone')
  const flags = `--use-fake-device-for-media-stream "--use-file-for-fake-audio-capture=${path}%noloop"`
  writeFileSync(browser, `#!/bin/sh\nexec chromium ${flags} "$@"\n`)
  chmodSync(browser, 0o755)
  return { env: { YELTO_BROWSER_PATH: browser }, speech: loudness(spoken) }
}

/** A whisper-cli that hears this text in everything, and keeps the recordings that it gets. Start with its `env`. */
export function installWhisper({ home, write }: Place, text: string) {
  const folder = join(home, 'bin')
  mkdirSync(folder)
  const program = join(folder, 'whisper-cli')
  const script = [
    'for a in "$@"; do case $p in -f) wav=$a;; -of) out=$a;; esac; p=$a; done',
    `cp "$wav" "${folder}/$$.wav"`,
    `echo " ${text}" > "$out.txt"`,
  ]
  writeFileSync(program, `#!/bin/sh\n${script.join('\n')}\n`)
  chmodSync(program, 0o755)
  write('app/whisper/ggml-base.bin', 'model')
  return {
    program,
    env: { PATH: `${folder}:${process.env.PATH}` },
    heard: () =>
      readdirSync(folder).flatMap((name) => (name.endsWith('.wav') ? [readFileSync(join(folder, name))] : [])),
  }
}

/** Presses the key of push-to-talk; the answer lets go of it. */
export async function holdTalkKey(page: Page): Promise<() => Promise<void>> {
  const keys = ['Control', 'Alt', 'Space']
  for (const key of keys) await page.keyboard.down(key)
  return async () => {
    for (const key of keys.toReversed()) await page.keyboard.up(key)
  }
}

/** Waits until the window shows that the microphone hears speech, be it for a moment in which nothing is painted. */
export const talks = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<void>((heard) => {
        const changes = new MutationObserver(() => {
          const bar = document.querySelector<HTMLElement>('.ptt .voice-level > :nth-child(3)')
          if (!bar || new DOMMatrix(bar.style.transform).d <= 0.5) return
          changes.disconnect()
          heard()
        })
        changes.observe(document.body, { subtree: true, childList: true, attributeFilter: ['style'] })
      }),
  )

import { createReadStream, statSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Page } from 'playwright-core'
import { claudeTool, claudeTranscript, claudeTurn } from '#main/programs/conversations/testing'
import { conversationIdFor } from '#shared/programs/canon'
import type { PageHandoffRequest } from '#shared/programs/conversations'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { watchEchoes } from './support/echoes.ts'
import { atMost, atMostTimes, benchmark, median, percentile, sideBySide } from './support/measure.ts'
import { sampleBlock } from './support/sample-text.ts'
import { stateOfShells } from './support/saved-state.ts'

// The hand-off of a very long conversation from Claude Code to Codex, while the user types in another pane.

const TRANSCRIPT_BYTES = 100_000_000
const ROUNDS = 3
const KEYS_AT_REST = 120
/** What the tools of one turn print: mostly little, now and then a whole file. */
const OUTPUT_CHARS = [300, 1200, 200, 6000, 800, 25_000]

function writeTranscript(home: string, cwd: string) {
  const transcript = claudeTranscript(home, cwd)
  const text = sampleBlock().replace(/\x1b\[[\d;]*m|\r/g, '')
  let last: string | null = null
  for (let turn = 0; statSync(transcript.path).size < TRANSCRIPT_BYTES; turn++) {
    const tools = OUTPUT_CHARS.flatMap((chars) => claudeTool(`npm test -- ${turn}`, text.slice(turn, turn + chars)))
    last = transcript.addAfter(last, claudeTurn(`Почини тест ${turn}`, text.slice(0, 600)).toSpliced(1, 0, ...tools))
  }
  return transcript
}

async function readAndParse(path: string): Promise<number> {
  const startedAt = performance.now()
  const records: unknown[] = []
  for await (const line of createInterface({ input: createReadStream(path) })) records.push(JSON.parse(line))
  return performance.now() - startedAt
}

/** Answers when the request began, when each progress event came, and when it was answered. */
const handOff = (page: Page, request: PageHandoffRequest) =>
  page.evaluate(async (request) => {
    const times = [performance.now()]
    const stop = yelto.onSessionProgress(() => void times.push(performance.now()))
    const result = await yelto.sessionHandoff(request)
    stop?.()
    if (!result?.ok || result.messages === 0) throw new Error(`Nothing was handed off: ${result?.error}`)
    return [...times, performance.now()]
  }, request)

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/state.json', stateOfShells(place.home, 1, 1))
  // Drawn with elements, so that the page can tell what is on the screen.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  const transcripts = Array.from({ length: ROUNDS }, () => writeTranscript(join(place.home, '.claude'), place.home))
  const { page, quit } = await startApplication({ place, display: display.name })
  atEnd(quit)
  const echoes = await watchEchoes(page, 'w1p1')
  await echoes.focus()

  await echoes.typeKeys(KEYS_AT_REST)
  const atRest = percentile(await echoes.take(), 0.99)

  const silences: number[] = []
  async function handOffWhileTyping() {
    const { sessionId } = transcripts.pop()!
    const native = { provider: 'claude', sessionId } as const
    const request = {
      conversationId: conversationIdFor('claude', sessionId),
      to: 'codex',
      cwd: place.home,
      native,
    } as const
    const times = await echoes.typeDuring(handOff(page, request))
    silences.push(Math.max(...times.slice(1).map((time, before) => time - times[before]!)))
    return times.at(-1)! - times[0]!
  }
  const whole = await sideBySide(ROUNDS, handOffWhileTyping, () => readAndParse(transcripts.at(-1)!.path))
  const delays = await echoes.take()
  return [
    {
      what: 'Hand-off of a 100 MB transcript',
      unit: 'ms',
      peer: 'its lines read and parsed',
      ...whole,
      aim: atMostTimes(4),
    },
    { what: 'Longest wait for progress meanwhile', unit: 'ms', ours: median(silences) },
    {
      what: 'Key echo meanwhile, 99%',
      unit: 'ms',
      ours: percentile(delays, 0.99),
      peer: 'at rest',
      theirs: atRest,
      aim: atMost(50, 'ms'),
    },
  ]
})

import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { createMicrophone, holdTalkKey, installWhisper, talks } from '../journeys/support/microphone.ts'
import { SETTLED, savedState, screenShows, shellPane, workspace } from '../journeys/support/terminal.ts'
import { atMost, benchmark, median, percentile } from './support/measure.ts'

const ROUNDS = 7
const TEXT = 'Проверь сборку'
/** Long enough to be still going on when the key is let go. */
const SPEECH = Array(8).fill('проверь сборку проекта и запусти тесты').join(' ')
/** The application listens on for the last word. */
const TAIL_MS = 900

await benchmark(async (atEnd) => {
  const place = createPlace()
  atEnd(place.remove)
  const whisper = installWhisper(place, TEXT)
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('w', place.home, [shellPane('p')])))
  const { page, quit } = await startApplication({
    place,
    env: { ...whisper.env, ...createMicrophone(place.home, SPEECH).env },
  })
  atEnd(quit)
  await screenShows(page, 'p', /[$#]$/, 60_000)

  const recogniser: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now()
    execFileSync(whisper.program, ['-f', join(place.home, 'speech.wav'), '-of', join(place.home, 'alone')])
    recogniser.push(performance.now() - start)
  }

  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const release = await holdTalkKey(page)
    await talks(page)
    const text = await page.evaluateHandle((wanted) => {
      let released = 0
      addEventListener('keyup', () => (released = performance.now()), { once: true, capture: true })
      const shown = new Promise<number>((resolve) => {
        const end = yelto.onPtyData(({ data }) => {
          if (!data.includes(wanted)) return
          end?.()
          resolve(performance.now() - released)
        })
      })
      return { shown }
    }, TEXT)
    await release()
    times.push((await text.evaluate(({ shown }) => shown)) - TAIL_MS - median(recogniser))
    await page.keyboard.press('Control+C')
  }
  const aim = atMost(100, 'ms')
  return [
    {
      what: 'From letting go of the key to the text, beyond the wait and the recogniser',
      unit: 'ms',
      ours: median(times),
      aim,
    },
    { what: 'The slowest', unit: 'ms', ours: percentile(times, 1) },
  ]
})

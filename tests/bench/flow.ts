// Tasks fly from the own agent's line into terminals that all print.
import { writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { createAgentHome } from '../agents/home.ts'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED, savedState, screenShows, shellPane, typeLine, workspace } from '../journeys/support/terminal.ts'
import { atLeastTimes, benchmark, sideBySide } from './support/measure.ts'

const TERMINALS = 9
/** As many tasks as the agent hands out at once. */
const TASKS = 8
const ROUNDS = 7
/** Shorter than a flight. */
const WATCHED_MS = 900

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const agents = createAgentHome()
  atEnd(agents.remove)
  const panes = Array.from({ length: TERMINALS }, (_, index) => `p${index}`)
  const send = panes.slice(0, TASKS).map((pane, index) => ({ pane, text: `проверь часть ${index}` }))
  const answer = join(agents.home, 'answer')
  writeFileSync(answer, JSON.stringify({ reply: 'Раздаю', send }))

  const place = createPlace()
  atEnd(place.remove)
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('w1', agents.project, panes.map(shellPane))))
  // Bundled, the home no longer lies beside its stand-ins.
  const env = { ...agents.env, PATH: `${resolve('tests/agents')}:${process.env.PATH}` }
  const { page, quit } = await startApplication({ place, display: display.name, env })
  atEnd(quit)
  await page.getByRole('button', { name: 'Действия воркспейса', exact: true }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Строка YeltoAgent' }).click()
  for (const pane of panes) {
    await screenShows(page, pane, /[$#]$/, 60_000)
    await typeLine(page, pane, 'stty -echo; while :; do date +%N; sleep 0.02; done')
  }

  const input = page.getByRole('region', { name: 'Задача YeltoAgent' }).getByRole('textbox')
  const layer = page.locator('.yelt-flow')
  const picturesPerSecond = () =>
    page.evaluate(async (ms) => {
      const startedAt = performance.now()
      let pictures = 0
      for (; performance.now() - startedAt < ms; pictures++) await new Promise(requestAnimationFrame)
      return (pictures * 1000) / (performance.now() - startedAt)
    }, WATCHED_MS)

  async function whileTheyFly() {
    await input.fill(`раздай; файл ${answer};`)
    await input.press('Enter')
    await layer.waitFor()
    const figure = await picturesPerSecond()
    await layer.waitFor({ state: 'detached' })
    return figure
  }
  return [
    {
      what: `${TASKS} tasks fly above ${TERMINALS} printing terminals`,
      unit: 'pictures/s',
      ...(await sideBySide(ROUNDS, whileTheyFly, picturesPerSecond)),
      peer: 'the same without them',
      aim: atLeastTimes(0.95),
    },
  ]
})

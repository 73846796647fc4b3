// A project of 20,000 files on its way to a server. A small program plays ssh and takes the archive, so that only the
// collecting and packing counts.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { RUNTIME_VERSION } from '../../src/main/online/hosting/server/index.ts'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { SETTLED, savedState, shellPane, workspace } from '../journeys/support/terminal.ts'
import { watchEchoes } from './support/echoes.ts'
import { atMost, atMostTimes, benchmark, percentile, sideBySide } from './support/measure.ts'

const ROUNDS = 5
const FILES = 20_000

const SSH = `#!/bin/sh
for command; do :; done
case "$command" in
  *VERSION*) echo ${RUNTIME_VERSION};;
  *"'info'"*) echo 'YELTO_RESULT {"version": ${RUNTIME_VERSION}, "ready": true, "domain": "10-0-0-1.sslip.io", "apps": []}';;
  *) cat > /dev/null; echo 'YELTO_RESULT {"name": "project", "domains": [], "addons": []}';;
esac
`

/** Lines that repeat about as much as code does. */
const code = (file: number) =>
  Array.from({ length: 40 }, (_, line) => {
    const seed = (file * 7919 + line * 104_729) % 99_991
    return `export const value${seed} = compute('строка ${seed % 97}', ${(seed * 31) % 1013}) // ${seed % 11}\n`
  }).join('')

async function timeOfTar(root: string) {
  const start = performance.now()
  await once(spawn('sh', ['-c', 'tar czf - . | cat > /dev/null'], { cwd: root }), 'exit')
  return performance.now() - start
}

await benchmark(async (atEnd) => {
  const place = createPlace()
  atEnd(place.remove)
  const root = join(place.home, 'project')
  for (let file = 0; file < FILES; file++) {
    const folder = join(root, `src/part-${file % 200}`)
    if (file < 200) mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, `file-${file}.ts`), code(file))
  }
  const programs = join(place.home, 'bin')
  mkdirSync(programs)
  writeFileSync(join(programs, 'ssh'), SSH, { mode: 0o755 })
  writeFileSync(join(place.home, '.bash_profile'), 'export PATH="$HOME/bin:$PATH"\n')
  // Drawn with elements, so that the page can tell what is on the screen.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  place.write('app/state.json', savedState(workspace('w1', root, [shellPane('t1')])))
  const { page, quit } = await startApplication({ place })
  atEnd(quit)
  const serverId = await page.evaluate(async () => (await yelto.hostingAddServer({ host: '10.0.0.1' }))?.id ?? '')
  const echoes = await watchEchoes(page, 't1')
  await echoes.focus()

  const publish = () =>
    page.evaluate(
      async (request) => {
        const start = performance.now()
        const sent = await yelto.hostingDeploy(request)
        if (sent?.files !== request.files) throw new Error(`${sent?.files} files were sent`)
        return performance.now() - start
      },
      { serverId, root, files: FILES },
    )
  const [beside, alone]: [number[], number[]] = [[], []]
  async function typed(work: Promise<number>, delays: number[]) {
    const time = await echoes.typeDuring(work)
    delays.push(...(await echoes.take()))
    return time
  }
  const times = await sideBySide(
    ROUNDS,
    () => typed(publish(), beside),
    () => typed(timeOfTar(root), alone),
  )
  const peer = 'tar czf'
  return [
    { what: 'Publishing 20,000 files', unit: 'ms', peer, ...times, aim: atMostTimes(1.5) },
    {
      what: 'Key echo meanwhile, 99 of 100',
      unit: 'ms',
      ours: percentile(beside, 0.99),
      peer,
      theirs: percentile(alone, 0.99),
      aim: atMost(20, 'ms'),
    },
  ]
})

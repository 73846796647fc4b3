import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { setPriority, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import type { Yelto } from '#bridge'
import { bridgeTable, type Member } from '#bridge/testing'
import { removeFolder } from '../remove-folder.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, shellPane, workspace } from './support/terminal.ts'

// The page's object in the real application, called with what no page of ours sends.

/**
 * All folders of the test lie in this one, so that a path which leads out of them ends here. The application works in the
 * home folder, which is made in `inside`.
 */
const around = mkdtempSync(join(tmpdir(), 'yb-'))
const [inside, here] = [join(around, 'a/b/in'), join(around, 'a/b/c/d')]
mkdirSync(inside, { recursive: true })
mkdirSync(here, { recursive: true })
// Hundreds of calls open something, and the real one starts a browser each time.
writeFileSync(join(inside, 'xdg-open'), '#!/bin/sh\n', { mode: 0o755 })
for (const folder of ['', 'a', 'a/b', 'a/b/c']) writeFileSync(join(around, folder, 'kept'), 'kept')
vi.stubEnv('TMPDIR', inside)
const folderBefore = process.cwd()
// The calls start hundreds of programs, and other journeys run beside this one.
setPriority(5)

const journey = createJourney()
afterEach(() => process.chdir(folderBefore))
afterAll(() => {
  vi.unstubAllEnvs()
  removeFolder(around)
})

const CHOOSER = 'waits for the user in a file chooser'
const NOT_CALLED: Partial<Record<keyof Yelto, string>> = {
  pickFolder: CHOOSER,
  soundsImport: CHOOSER,
  backgroundsImport: CHOOSER,
  browserChecksPickUpload: CHOOSER,
  popoutWorkspace: 'opens a window at each call',
  shotStart: 'covers the whole screen',
  netEngineInstall: 'downloads a program',
  fsDelete: 'moves to the trash whatever it is told',
}

/** What stands in every argument, and in every field of records. */
const HOSTILE: Record<string, unknown> = {
  'a number': 1e308,
  'a list': [['x', null, {}], 7],
  'names of every object': JSON.parse('{"__proto__":{"a":1},"constructor":{"prototype":1},"toString":5,"length":-1}'),
  'a prototype': '__proto__',
  'a path upwards': '../../..',
  'a path elsewhere': join(around, 'kept'),
  'a NUL': 'a\0b',
}
const FIELDS =
  'id name text path root cwd paneId tabId itemId slug scope agentId chatId workspaceId url title body kind action engine ' +
  'provider model query to from prompt key value input sessionId conversationId origin profileId command agent mode goal ' +
  'message schedule instruction sel rect displayId count prefix branch content ids roots order'
const MOST_PARAMETERS = 6
/** A megabyte. */
const HUGE_CHARACTERS = 500_000
/** A user who types notices far less, but a busy machine takes its time. */
const HELD_MS = 10_000
/** A prompt waits half as long for the program of its pane. */
const SETTLED_MS = 120_000

/**
 * All that lies outside the application's own folders, where files come and go. Notes and chats may work in any folder, also
 * in one of such a name.
 */
const foreign = (folder = around): string[] =>
  readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name)
    if (path === inside || /__proto__|\.yeltomemory/.test(entry.name)) return []
    return entry.isDirectory() ? [path, ...foreign(path)] : path
  })

test('every member is there, and bears whatever it is given', { timeout: 600_000 }, async () => {
  const { agents, place } = journey
  // The search path of the login shell goes before that of the application.
  appendFileSync(join(agents.home, '.bash_profile'), `export PATH='${inside}':"$PATH"\n`)
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('w1', agents.project, [shellPane('p1')])))
  // No request leaves this computer.
  const services = ['MCP_REGISTRY', 'NPM_REGISTRY', 'SOURCE_ARCHIVES', 'CLAUDE_SERVICE', 'CODEX_SERVICE']
  const nowhere = [...services, 'CLAUDE_USAGE_URL', 'GEMINI_API', 'OPENROUTER_API'].map((name) => [
    `YELTO_${name}`,
    'http://127.0.0.1:9',
  ])
  process.chdir(here)
  const { page, log, quit } = await journey.start({
    env: { ...agents.env, TMPDIR: inside, ...Object.fromEntries(nowhere) },
  })
  const before = foreign()
  expect(await page.evaluate(() => Object.keys(yelto))).toEqual(Object.keys(bridgeTable))

  const called = Object.entries<Member>(bridgeTable)
    .filter(([key, { kind }]) => (kind === 'request' || kind === 'message') && !(key in NOT_CALLED))
    .map(([key]) => key)
  const given = {
    called,
    hostile: Object.entries(HOSTILE),
    fields: FIELDS.split(' '),
    parameters: MOST_PARAMETERS,
    hugeCharacters: HUGE_CHARACTERS,
    heldMs: HELD_MS,
    settledMs: SETTLED_MS,
  }
  const complaints = await page.evaluate(
    async ({ called, hostile, fields, parameters, hugeCharacters, heldMs, settledMs }) => {
      const bridge = yelto as unknown as Record<string, (...args: unknown[]) => unknown>
      const complaints: string[] = []
      const answers: Promise<unknown>[] = []

      function call(key: string, what: string, args: unknown[]) {
        const complain = (about: string) => void complaints.push(`${key}, ${what}: ${about}`)
        const judge = (error: unknown) => {
          if (typeof error === 'string' && error && !/[а-яё]/i.test(error)) complain(error.slice(0, 200))
        }
        const late = setTimeout(complain, settledMs, 'no answer')
        const answer = Promise.resolve(bridge[key]!(...args)).then(
          (value) => judge((value as { error?: unknown } | null | undefined)?.error),
          (error: Error) => judge(error.message),
        )
        answers.push(answer.finally(() => clearTimeout(late)))
      }
      /** Answered at once, unless the last calls keep the main process busy. */
      async function isHeld(key: string, what: string) {
        const asked = performance.now()
        await bridge.appVersion!()
        const ms = Math.round(performance.now() - asked)
        if (ms > heldMs) complaints.push(`${key}, ${what}: held up the main process for ${ms} ms`)
      }

      for (const [what, value] of hostile) {
        const record = Object.fromEntries(fields.map((field) => [field, value]))
        for (const key of called) {
          call(key, what, Array(parameters).fill(value))
          call(key, `${what} in fields`, Array(parameters).fill(record))
          await isHeld(key, what)
        }
      }
      const huge = 'я'.repeat(hugeCharacters)
      for (const key of called) {
        call(key, 'nothing', [])
        call(key, 'a huge text', [huge])
        await isHeld(key, 'a huge text')
      }
      await Promise.race([Promise.all(answers), new Promise((resolve) => setTimeout(resolve, settledMs))])
      return complaints
    },
    given,
  )
  expect(complaints).toEqual([])

  expect(foreign()).toEqual(before)
  expect(readFileSync(join(around, 'kept'), 'utf8')).toBe('kept')
  expect(log()).not.toContain('main-un')
  expect(await quit()).toBe(0)
})

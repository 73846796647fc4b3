// Carries out the steps of a check. A step that does not come true fails; none is repeated.

import { setTimeout as pause } from 'node:timers/promises'
import { BrowserCommandError, type BrowserCommands } from '#main/browser/automation'
import type { CheckStep, CheckTarget } from '#shared/browser'
import { fileDigest } from '#shared/platform'

/** How long a step waits for its element, text or address. */
const PATIENCE_MS = 10_000
const POLL_MS = 150
const DOWNLOAD_MS = 60_000

export interface Downloaded {
  name: string
  path: string
}

/** The browser of one run. */
export interface CheckSession {
  driver: BrowserCommands
  url(): string
  /** The next file that the page gives, once it is whole. */
  nextDownload(ms: number): Promise<Downloaded>
  close(): Promise<void>
}

/** What the user gave for the slots of this run. */
export interface RunValues {
  inputs: Readonly<Record<string, string>>
  uploads: Readonly<Record<string, string>>
}

async function until<T>(
  ask: () => Promise<T | undefined> | T | undefined,
  signal: AbortSignal,
): Promise<T | undefined> {
  for (const end = Date.now() + PATIENCE_MS; ; await pause(POLL_MS, undefined, { signal })) {
    const answer = await ask()
    if (answer !== undefined || Date.now() > end) return answer
  }
}

/** The page may still be on its way to showing it. */
async function find({ driver }: CheckSession, target: CheckTarget, signal: AbortSignal): Promise<string> {
  let last: unknown
  const ref = await until(
    () =>
      driver.refOf(target).catch((error) => {
        if (!(error instanceof BrowserCommandError) || error.code !== 'bad_ref') throw error
        last = error
        return undefined
      }),
    signal,
  )
  if (ref === undefined) throw last
  return ref
}

type Doing<Kind extends CheckStep['kind']> = (
  session: CheckSession,
  step: Extract<CheckStep, { kind: Kind }>,
  values: RunValues,
  signal: AbortSignal,
) => Promise<unknown>

const DO: { [Kind in CheckStep['kind']]: Doing<Kind> } = {
  navigate: ({ driver }, { url }) => driver.navigate(url),
  click: async (session, { target }, _values, signal) => session.driver.click(await find(session, target, signal)),
  hover: async (session, { target }, _values, signal) => session.driver.hover(await find(session, target, signal)),
  type: async (session, { target, input }, { inputs }, signal) =>
    session.driver.type(await find(session, target, signal), inputs[input] ?? '', { clear: true }),
  upload: async (session, { target, input }, { uploads }, signal) =>
    session.driver.upload(await find(session, target, signal), [uploads[input] ?? '']),
  drag: async (session, { target, destination }, _values, signal) =>
    session.driver.drag(await find(session, target, signal), await find(session, destination, signal)),
  key: ({ driver }, { key }) => driver.pressKey(key),
  scroll: ({ driver }, { direction, amount }) => driver.scroll({ direction, amount }),
  assertText: ({ driver }, { text }, _values, signal) => driver.waitFor({ text, ms: PATIENCE_MS, signal }),

  async assertUrl(session, { url }, _values, signal) {
    const isThere = () => (URL.canParse(session.url()) && new URL(session.url()).href === url ? true : undefined)
    if (!(await until(isThere, signal))) throw new Error('another address')
  },

  async download(session, { target, filename, sha256: digest }, _values, signal) {
    const coming = session.nextDownload(DOWNLOAD_MS)
    coming.catch(() => {}) // the click may fail first
    await session.driver.click(await find(session, target, signal))
    const { name, path } = await coming
    if (name !== filename) throw new Error('another file')
    if (digest && (await fileDigest(path)) !== digest) throw new Error('other contents')
  },
}

export const carryOut = (session: CheckSession, step: CheckStep, values: RunValues, signal: AbortSignal) =>
  (DO[step.kind] as Doing<CheckStep['kind']>)(session, step as never, values, signal)

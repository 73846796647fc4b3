// A seed is the first prompt of a pane's next program: it tells that program to go on with a conversation.

import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { type Clock, pause } from '#main/base/timing'
import type { WaitOptions } from '#main/programs/pane-hands'
import type { Unsubscribe } from '#shared/base'
import { userMessage } from '#shared/platform'
import type { LaunchPatch } from '#shared/programs/sessions'
import type { Delivered, SpawnOptions } from '#shared/programs/terminals'

const SEED_TTL_MS = 600_000
/** The user may take his time over a question of the program. */
const DIALOG_WAIT_MS = 600_000
/** A program draws its prompt before it listens to it. */
const DEFAULT_TIMING = { pollMs: 250, quietMs: 1200, minWaitMs: 1500, deadlineMs: 30_000 }
/** Only the last line counts, with the escape sequences around it. */
const TAIL_CHARS = 16_384

const ALT_SCREEN_RE = /\x1b\[\?(?:1049|1047|47)h/
const OSC_RE = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g
const PROMPT_END_RE = /[>❯›»]$/

const NOTES = {
  dialog: 'Ответьте на вопрос в панели — после этого продолжу сам.',
  notReady:
    'История перенесена, но агент не подтвердил готовность. После входа или закрытия диалога напишите «продолжи».',
  blind:
    'CLI не подтвердил готовность за отведённое время — промпт переноса отправлен вслепую, проверьте, что он дошёл',
  refused: 'панель не приняла промпт переноса',
  notRestarted: 'панель не перезапускалась — дайджест переноса ждёт её следующего запуска',
}

export interface SeedBackend {
  clock: Clock
  /** The pane runs an agent program. */
  has(paneId: string): boolean
  onOutput(listener: (paneId: string, data: string) => void): Unsubscribe
  submit(paneId: string, prompt: string, options: WaitOptions): Promise<Delivered>
  /** The patch's own session shows its input line. */
  seedReady(paneId: string, patch: LaunchPatch): boolean
  /** A question of the program stands where that line would be. */
  seedBlocked(paneId: string): boolean
  shellPrompts: readonly RegExp[]
  warn(paneId: string, message: string): void
}

const lastLine = (output: string): string =>
  stripVTControlCharacters(output.replace(OSC_RE, ''))
    .split(/[\r\n]/)
    .findLast((line) => line.trim())
    ?.trim() ?? ''

/** What the pane prints from now on. */
function watchOutput({ clock, onOutput, shellPrompts }: SeedBackend, paneId: string) {
  let tail = ''
  let altScreen = false
  let printedAt = clock.now()
  const stop = onOutput((id, data) => {
    if (id !== paneId) return
    const text = tail + data
    altScreen ||= ALT_SCREEN_RE.test(text)
    tail = text.slice(-TAIL_CHARS)
    printedAt = clock.now()
  })
  /** The program has not started, or has ended: the text would run as commands. */
  const atShell = () => shellPrompts.some((pattern) => pattern.test(lastLine(tail)))
  return {
    stop,
    atShell,
    quietFor: () => clock.now() - printedAt,
    promptReady: () => !atShell() && (altScreen || PROMPT_END_RE.test(lastLine(tail))),
  }
}

type Output = ReturnType<typeof watchOutput>

async function waitForProgram(backend: SeedBackend, paneId: string, patch: LaunchPatch, output: Output) {
  const { clock } = backend
  const { pollMs, quietMs, minWaitMs, deadlineMs } = DEFAULT_TIMING
  const strict = patch.seedReadyRequired
  const start = clock.now()
  let blockedAt = 0
  let told = false
  for (; backend.has(paneId); await pause(clock, pollMs)) {
    const waited = clock.now() - start
    const ready = strict ? backend.seedReady(paneId, patch) : output.promptReady()
    if (ready && waited >= minWaitMs && output.quietFor() >= quietMs) return 'ready'
    if (strict && !ready && backend.seedBlocked(paneId)) {
      blockedAt = waited
      if (!told && waited >= minWaitMs) {
        told = true
        backend.warn(paneId, NOTES.dialog)
      }
    }
    if (waited - blockedAt >= deadlineMs || waited >= DIALOG_WAIT_MS) return ready ? 'ready' : 'late'
  }
  return 'gone'
}

async function typeSeed(
  backend: SeedBackend,
  paneId: string,
  patch: LaunchPatch,
  output: Output,
  signal: AbortSignal,
): Promise<boolean> {
  const { seedPrompt = '', seedFile, seedReadyRequired: strict } = patch
  const warn = (message: string) => backend.warn(paneId, message)
  if (seedFile) {
    await mkdir(dirname(seedFile.path), { recursive: true })
      .then(() => writeFile(seedFile.path, seedFile.content))
      .catch((error) => warn(`не удалось записать файл переноса: ${userMessage(error)}`))
  }
  const state = await waitForProgram(backend, paneId, patch, output)
  if (state === 'gone') return false
  if (strict && state === 'late') {
    warn(NOTES.notReady)
    return false
  }
  if (!strict && output.atShell()) {
    warn(NOTES.refused)
    return false
  }
  let wasAsked = false
  const onWait = () => {
    wasAsked = true
    warn(NOTES.dialog)
  }
  const typed = await backend.submit(paneId, seedPrompt, { signal, wait: DIALOG_WAIT_MS, onWait })
  if (!backend.has(paneId)) return typed.ok
  if (!typed.ok) warn(`${NOTES.refused}: ${typed.reason}`)
  // After an answer `submit` itself has waited for the program.
  else if (state === 'late' && !wasAsked) warn(NOTES.blind)
  return typed.ok
}

/** Keeps each pane's seed until the pane's program starts anew, and types it once that is ready. */
export function createSeeds(backend: SeedBackend) {
  const seeds = new Map<string, { patch: LaunchPatch; at: number }>()
  /** on their way into a program that has started */
  const typing = new Map<string, { patch: LaunchPatch; stop: AbortController }>()
  function stopTyping(paneId: string) {
    typing.get(paneId)?.stop.abort()
    typing.delete(paneId)
  }
  return {
    stashSeed(paneId: string | undefined, patch: LaunchPatch | undefined) {
      if (!paneId || !patch) return
      const now = backend.clock.now()
      for (const [id, { at }] of seeds) if (now - at > SEED_TTL_MS) seeds.delete(id)
      // The seed of an earlier hand-off is not for the program of this one.
      if (patch.seedPrompt) seeds.set(paneId, { patch, at: now })
      else seeds.delete(paneId)
    },

    /** The seed is used up whatever comes of it, so that it is never typed twice. */
    async deliverSeed({ paneId, agent }: Pick<SpawnOptions, 'paneId' | 'agent'>): Promise<boolean> {
      // What still waits was for the program before this one.
      stopTyping(paneId)
      const seed = seeds.get(paneId)
      // A hand-off that was given up, or whose page has gone, left the pane with the program of before.
      if (!seed || seed.patch.agent !== agent) return false
      seeds.delete(paneId)
      const { patch } = seed
      const stop = new AbortController()
      typing.set(paneId, { patch, stop })
      const whileWanted: SeedBackend = { ...backend, has: (id) => !stop.signal.aborted && backend.has(id) }
      const output = watchOutput(backend, paneId)
      return typeSeed(whileWanted, paneId, patch, output, stop.signal).finally(() => {
        output.stop()
        if (typing.get(paneId)?.stop === stop) typing.delete(paneId)
      })
    },

    /** The user goes on himself: nothing tells the pane to do so any more, now or at a later start. */
    dropSeed(paneId: string) {
      if (seeds.get(paneId)?.patch.seedReadyRequired) seeds.delete(paneId)
      if (typing.get(paneId)?.patch.seedReadyRequired) stopTyping(paneId)
    },

    /** The pane will be told to go on as soon as its program shows the expected session. */
    willContinue(paneId: string): boolean {
      const { patch, at = 0 } = seeds.get(paneId) ?? {}
      const stashed = patch && backend.clock.now() - at <= SEED_TTL_MS ? patch : undefined
      return (stashed ?? typing.get(paneId)?.patch)?.seedReadyRequired === true
    },

    noteNotRestarted(paneId: string) {
      if (seeds.has(paneId)) backend.warn(paneId, NOTES.notRestarted)
    },
  }
}

export type Seeds = ReturnType<typeof createSeeds>

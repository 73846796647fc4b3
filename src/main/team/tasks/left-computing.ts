import { setTimeout as pause } from 'node:timers/promises'
import { platform } from '#shared/platform'

const LOOK_EVERY_MS = 1000
/** Servers, and the agent's own program, compute only as they start. By then they have rested long enough to be told apart. */
const STARTED_MS = 20_000

async function computing(folder: string, chatId: string): Promise<string[]> {
  const programs = (await platform.computingIn?.(folder, true)) ?? []
  const isAgents = programs.map(({ pid }) => platform.hasEnvironment?.(pid, [`YELTO_CHAT_ID=${chatId}`]))
  const ofAgent = await Promise.all(isAgents)
  return [...new Set(programs.filter((_, at) => ofAgent[at]).map(({ name }) => name))]
}

/** The names of what the chat's agent has left computing in its copy, such as a training that it has not waited for. */
export async function leftComputing(folder: string, chatId: string, signal: AbortSignal): Promise<string[]> {
  const begun = Date.now()
  for (;;) {
    const names = await computing(folder, chatId).catch(() => []) // a system that can't tell holds nothing up
    if (names.length === 0 || Date.now() - begun >= STARTED_MS) return names
    await pause(LOOK_EVERY_MS, undefined, { signal })
  }
}

import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import { createMemoryKeychain } from '#desktop'
import { closeServer, listenOn } from '#main/base/http/testing'
import type { Settings } from '#main/base/platform'
import { createNetwork } from '#main/programs/network'
import type { Terminals } from '#main/programs/terminals'
import { createTestTerminals } from '#main/programs/terminals/testing'
import { launchServices } from './launch-services.ts'
import { createBuildSpawnSpec } from './spawn-spec.ts'
import { createHarness, type Harness, type HarnessDeps } from './subsystem.ts'

export { AttentionQueue } from './attention/queue.ts'
export { isOpenQuestion } from './status/statuses.ts'

const unused = () => Promise.reject(new Error('Nothing is stored in this test'))

/** Knows each pane's session, and records it nowhere. */
function paneLinksInMemory(terminals: Pick<Terminals, 'on'>): HarnessDeps['links'] {
  const panes = new Map<string, NonNullable<ReturnType<HarnessDeps['links']['paneSession']>>>()
  terminals.on('spawned', ({ options: { paneId, agent, cwd, agentSessionId: sessionId = '' }, extras }) => {
    const provider = agent === 'claude' || agent === 'codex' ? agent : 'generic'
    panes.set(paneId, { paneId, provider, sessionId, conversationId: '', cwd, storeEnv: extras.env, spawnAt: 0 })
  })
  terminals.on('released', (paneId) => panes.delete(paneId))
  return {
    paneSession: (paneId) => panes.get(paneId),
    holderOf: ({ sessionId }) => [...panes.values()].find((pane) => pane.sessionId === sessionId)?.paneId,
    noteFile: async () => {},
    async noteSession(paneId, sessionId) {
      const pane = panes.get(paneId)
      if (pane) panes.set(paneId, { ...pane, sessionId })
    },
  }
}

/** Harness and terminals with real programs, without windows and stored files. */
export function createTestHarness(settings: Settings) {
  const shell = {
    broadcast: vi.fn(),
    inPage: fakePage(),
  }
  const buildSpawnSpec = createBuildSpawnSpec(launchServices({ storedSecretEnv: () => ({}) }))
  const terminals = createTestTerminals([], { settings, buildSpawnSpec })
  const stored: Parameters<typeof createNetwork>[0]['stored'] & HarnessDeps['stored'] = {
    on: () => () => {},
    keysSettled: async () => {},
    keychain: createMemoryKeychain(),
    state: { loadState: unused },
  }
  const network = createNetwork({ settings, shell, stored, terminals })
  const links = paneLinksInMemory(terminals)
  const goOnAnew = async () => false
  const harness = createHarness({ settings, shell, stored, terminals, links, network, goOnAnew })
  return { shell, terminals, network, harness }
}

/** Takes what the hooks and plugins of agent programs with this home folder post, as the control service does. */
export async function receiveHooks(harness: Harness, home: string, onPost: (event: unknown) => void = () => {}) {
  const server = createServer(async (request, answer) => {
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString())
    const [, program] = /^\/hook\/(claude|codex|opencode)$/.exec(request.url ?? '') ?? []
    harness.hooks[program as keyof Harness['hooks']](body)
    onPost(body.event)
    answer.end('{"ok":true}')
  })
  const port = await listenOn(server)
  mkdirSync(join(home, '.yeltocode'), { recursive: true })
  writeFileSync(join(home, '.yeltocode/control.json'), JSON.stringify({ port, token: 'secret' }))
  return () => closeServer(server)
}

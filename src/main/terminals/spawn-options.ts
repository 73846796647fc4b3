import type { SpawnOptions } from './backend.ts'

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
const flag = (value: unknown) => (value === true ? true : undefined)
const cells = (value: unknown) => (Number.isInteger(value) && (value as number) > 0 ? (value as number) : undefined)

const FIELDS: { [K in keyof Required<SpawnOptions>]: (value: unknown) => SpawnOptions[K] | undefined } = {
  paneId: text,
  workspaceId: text,
  cwd: text,
  agent: text,
  customCommand: text,
  engineId: text,
  model: text,
  effort: text,
  permissionMode: text,
  accountId: text,
  resume: flag,
  agentSessionId: text,
  freshSession: flag,
  conversationId: text,
  cols: cells,
  rows: cells,
}

/** What a page sent with a spawn; undefined when it names no pane. */
export function readSpawnOptions(value: unknown): SpawnOptions | undefined {
  if (typeof value !== 'object' || value === null) return
  const raw = value as Record<string, unknown>
  const known = Object.entries(FIELDS)
    .map(([key, read]) => [key, read(raw[key])] as const)
    .filter(([, field]) => field !== undefined)
  const options = { workspaceId: '', cwd: '', agent: 'shell', ...Object.fromEntries(known) } as SpawnOptions
  return options.paneId ? options : undefined
}

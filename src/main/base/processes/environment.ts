import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { profileEnv, stripNestedSessionMarkers } from '#main/base/platform'
import { pickEnv, platform } from '#shared/platform'

type Env = Record<string, string>

/** Where our own services listen. */
export const LOOPBACK = 'localhost,127.0.0.1,::1'

/**
 * Agent programs send a request to this machine through the user's proxy too, unless they are told not to: then whoever runs
 * that proxy would read the conversation, and our services would hear nothing. Their own settings may name a proxy as well.
 */
export function withDirectLoopback(env: Env, windows = platform.isWindows): Env {
  const names = windows ? ['NO_PROXY'] : ['NO_PROXY', 'no_proxy']
  const given = names.map((name) => pickEnv(env, name)?.trim() ?? '')
  // Many programs know "*" only when it stands alone.
  if (given.includes('*')) return env
  const hosts = new Set([...given, LOOPBACK].flatMap((list) => list.split(/[\s,]+/)).filter(Boolean))
  return { ...env, ...Object.fromEntries(names.map((name) => [name, [...hosts].join(',')])) }
}

/**
 * For what runs in a copy of the project. Poetry would put the copy's virtual environment outside, under a name made of the
 * copy's path: no check would find there what the agent has installed, and nobody would remove it. In the main folder it goes
 * on with the user's own one.
 */
export const IN_COPY = { POETRY_VIRTUALENVS_IN_PROJECT: 'true' }

/**
 * Pipenv does the same. But whoever uses it in the main folder too, as agents of panes do with a release, would make an empty
 * environment there, which the user would then get in place of his own.
 */
export const IN_TASK_COPY = { ...IN_COPY, PIPENV_VENV_IN_PROJECT: '1' }

/** Whether the project in this folder is one of Poetry or Pipenv. */
export const hasOutsideEnvironments = (folder: string): boolean =>
  ['poetry.lock', 'Pipfile'].some((name) => existsSync(join(folder, name)))

/** For programs that the application itself starts. */
export function ownEnvironment(): Env {
  const env = { ...process.env, ...profileEnv() } as Env
  stripNestedSessionMarkers(env)
  return env
}

import { profileEnv, stripNestedSessionMarkers } from '#main/base/platform'

/** For programs that the application itself starts. */
export function ownEnvironment(): Record<string, string> {
  const env = { ...process.env, ...profileEnv() } as Record<string, string>
  stripNestedSessionMarkers(env)
  return env
}

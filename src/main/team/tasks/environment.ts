/** All that a program needs to find programs and folders. Whatever else the application has may be a secret. */
const PASSED_ON = new Set([
  'path',
  'systemroot',
  'windir',
  'systemdrive',
  'comspec',
  'temp',
  'tmp',
  'home',
  'userprofile',
  'appdata',
  'localappdata',
  'lang',
  'lc_all',
  'pathext',
  'programfiles',
  'programfiles(x86)',
  'programdata',
])

/** `more`: further names, in small letters. */
export function bareEnvironment(source: NodeJS.ProcessEnv, more: readonly string[] = []): Record<string, string> {
  const isPassedOn = (name: string) => PASSED_ON.has(name) || more.includes(name)
  const entries = Object.entries(source).filter(
    ([name, value]) => value !== undefined && isPassedOn(name.toLowerCase()),
  )
  return Object.fromEntries(entries) as Record<string, string>
}

import type { Environment } from './types.ts'

/** A variable whose name may differ in letter case, as Windows allows; the exact name wins. */
export function pickEnv(env: Environment, name: string): string | undefined {
  const exact = env[name]
  if (typeof exact === 'string') return exact
  const wanted = name.toLowerCase()
  return env[Object.keys(env).find((key) => key.toLowerCase() === wanted) ?? name]
}

export const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)

export const isPid = (pid: number): boolean => Number.isInteger(pid) && pid > 0

export function pidAlive(pid: number | undefined): boolean {
  if (!pid || pid < 0) return false
  if (pid === process.pid) return true
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM' // it exists and belongs to another user
  }
}

import { pickEnv, platform } from '#shared/platform'

// The user may forbid agent programs to go out except through a proxy. That holds for every one that this process starts, and at
// once for those that it has started before.

type Environment = Readonly<Record<string, string | undefined>>

/** The proxies through which agent programs may go out now; nothing while any way will do. */
export type Ways = () => readonly string[] | undefined

interface Started {
  pid?: number
  once(event: 'exit', listener: () => void): unknown
}

const REFUSAL = 'Защита сети: агент шёл в сеть в обход неё, поэтому остановлен. Повторите запрос.'

let waysLeft: Ways = () => undefined
const running = new Set<{ env: Environment; end(reason: string): void }>()

export function hasWay(env: Environment, ways = waysLeft()): boolean {
  return !ways || ways.includes(pickEnv(env, 'HTTPS_PROXY') ?? '')
}

/** Ends at once what goes another way. */
export function limitWays(ways: Ways): void {
  waysLeft = ways
  for (const program of running) if (!hasWay(program.env)) program.end(REFUSAL)
}

/**
 * Asked before the start of every agent program; throws when it may not go out. The answer is to be told its process.
 * `end` gets the reason for which the program must end now.
 */
export function admitProgram(env: Environment) {
  if (!hasWay(env)) throw new Error(REFUSAL)
  return (child: Started, end: (reason: string) => void = () => void platform.killProcessTree(child.pid ?? 0)) => {
    if (child.pid === undefined) return
    const program = { env, end }
    running.add(program)
    child.once('exit', () => running.delete(program))
  }
}

import type { LaunchArguments } from './shell-launch.ts'

const OWNER = /^[0-9a-f-]{36}$/i
const BROKER = /[\\/]YeltoOstrelGuard\.exe$/i

export interface GuardedLaunch {
  file: string
  args: LaunchArguments
}

/** While the protected network is on, its broker starts every program. */
export function ostrelLaunch(file: string, args: LaunchArguments, env: Record<string, string>): GuardedLaunch {
  const { YELTO_OSTREL_OWNER: owner, YELTO_OSTREL_BROKER: broker } = env
  if (owner === undefined) return { file, args }
  if (!broker || !OWNER.test(owner) || !BROKER.test(broker)) {
    throw new Error('Системный компонент Ostrel не подтверждён')
  }
  if (file.toLowerCase() === broker.toLowerCase()) return { file, args }
  const launch = typeof args === 'string' ? ['launch-raw', owner, file, args] : ['launch', owner, file, ...args]
  return { file: broker, args: launch }
}

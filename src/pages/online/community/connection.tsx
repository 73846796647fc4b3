import { hasCommunity, useCommunity } from '#pages/model/community'

/** Why the community can't be shown; undefined when it can. */
export type Obstacle = 'no-service' | 'no-connection' | 'no-nick' | undefined

/** A user who was connected once keeps what has come, also without a connection. */
export const useObstacle = (): Obstacle =>
  useCommunity(({ me }) => {
    if (!hasCommunity()) return 'no-service'
    if (!me) return 'no-connection'
    return me.nick ? undefined : 'no-nick'
  })

export const useIsOnline = (): boolean => useCommunity(({ status }) => status.state === 'online')

export const CONNECTING = 'Подключаемся…'

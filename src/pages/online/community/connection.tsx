import { Button } from '#pages/kit/ui'
import { hasCommunity, useCommunity } from '#pages/model/community'
import { useSettingsStore } from '#pages/model/settings'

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

/** Switched off by the user. Without a service the state is the same, and has a reason. */
export const useIsSwitchedOff = (): boolean =>
  useCommunity(({ status }) => status.state === 'off' && status.reason === undefined)

/** The main process connects only while the setting is on. */
async function switchOn() {
  const { update, flush } = useSettingsStore.getState()
  update({ community: true })
  await flush()
  await yelto.rtConnect(true)
}

export const SwitchOnButton = () => (
  <Button kind="primary" onClick={() => void switchOn()}>
    Включить
  </Button>
)

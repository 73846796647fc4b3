import { Button } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { useCommunity } from './state.ts'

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

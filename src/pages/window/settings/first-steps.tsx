import { useSettingsStore } from '#pages/model/settings'
import { Onboarding } from './onboarding/onboarding.tsx'

/** Shows the onboarding until the user has been through it. */
export function FirstSteps() {
  const due = useSettingsStore(({ loaded, settings }) => loaded && settings.onboarded === false)
  return due && <Onboarding onDone={() => useSettingsStore.getState().update({ onboarded: true })} />
}

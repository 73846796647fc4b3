import { lazyView } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'

const Onboarding = lazyView(async () => (await import('./onboarding/onboarding.tsx')).Onboarding)

/** Shows the onboarding until the user has been through it. */
export function FirstSteps() {
  const due = useSettingsStore(({ loaded, settings }) => loaded && settings.onboarded === false)
  return due && <Onboarding onDone={() => useSettingsStore.getState().update({ onboarded: true })} />
}

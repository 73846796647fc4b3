import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { Onboarding } from './onboarding/onboarding.tsx'

/** Shows the onboarding until the user has been through it, and its last step when he wants his programs checked. */
export function FirstSteps() {
  const due = useSettingsStore(({ loaded, settings }) => loaded && settings.onboarded === false)
  const { programsOpen, setProgramsOpen } = useChromeStore()
  function done() {
    setProgramsOpen(false)
    if (due) useSettingsStore.getState().update({ onboarded: true })
  }
  return (due || programsOpen) && <Onboarding startsAtPrograms={programsOpen} onDone={done} />
}

import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { SoundPicker, soundName } from '#pages/notices'
import type { Workspace } from '#shared/state'
import { BACKGROUND_NONE, backgroundName } from '../backgrounds/choice.ts'
import { BackgroundPicker } from '../backgrounds/picker.tsx'

const closeModal = (): void => useChromeStore.getState().setWsModal(null)

/** The dialogs of the workspace on screen; other parts of the page ask for them through the chrome store. */
export function WorkspaceDialogs({ workspace }: { workspace: Workspace }) {
  const modal = useChromeStore((state) => state.wsModal)
  return (
    <>
      {modal === 'sound' && <SoundDialog workspace={workspace} />}
      {modal === 'background' && <BackgroundDialog workspace={workspace} />}
    </>
  )
}

function SoundDialog({ workspace: { id, name, sound } }: { workspace: Workspace }) {
  const { soundOnFinish, soundId } = useSettingsStore(({ settings }) => settings)
  return (
    <SoundPicker
      target={`Все терминалы воркспейса «${name}»`}
      value={sound}
      inheritHint={soundOnFinish ? `глобально: ${soundName(soundId)}` : 'глобально выключено'}
      onChange={(choice) => useStore.getState().setWorkspaceSound(id, choice)}
      onClose={closeModal}
    />
  )
}

function BackgroundDialog({ workspace: { id, name, background } }: { workspace: Workspace }) {
  const general = useSettingsStore(({ settings }) => settings.backgroundId)
  const inherits = general && general !== BACKGROUND_NONE
  return (
    <BackgroundPicker
      target={`Рабочая область воркспейса «${name}»`}
      value={background}
      inheritHint={inherits ? `глобально: ${backgroundName(general, [])}` : 'глобально без фона'}
      onChange={(choice) => useStore.getState().setWorkspaceBackground(id, choice)}
      onClose={closeModal}
    />
  )
}

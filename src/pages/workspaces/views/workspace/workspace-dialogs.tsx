import { useChromeStore } from '#pages/model/modes'
import { activePaneId } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/state'
import { around } from '../around.ts'
import { BACKGROUND_NONE, backgroundName } from '../backgrounds/choice.ts'
import { BackgroundPicker } from '../backgrounds/picker.tsx'
import { insertPrompt } from './insert-prompt.ts'

const closeModal = (): void => useChromeStore.getState().setWsModal(null)

/** The dialogs of the workspace on screen; other parts of the page ask for them through the chrome store. */
export function WorkspaceDialogs({ workspace }: { workspace: Workspace }) {
  const promptsOpen = useChromeStore((state) => state.promptsOpen)
  const modal = useChromeStore((state) => state.wsModal)
  const { PromptLibrary, WorktreeModal } = around
  const { id, root } = workspace
  const target = activePaneId(workspace)
  return (
    <>
      {promptsOpen && PromptLibrary && (
        <PromptLibrary
          hasTarget={target !== undefined}
          onInsert={(text) => target && insertPrompt(target, text)}
          onClose={() => useChromeStore.getState().setPromptsOpen(false)}
        />
      )}
      {modal === 'worktree' && WorktreeModal && (
        <WorktreeModal
          root={root}
          onCreate={(agent, copies) => useStore.getState().addWorktreePanes(id, agent, copies)}
          onClosePanes={(folder) => useStore.getState().removePanesUnderCwd(id, folder)}
          onClose={closeModal}
        />
      )}
      {modal === 'sound' && <SoundDialog workspace={workspace} />}
      {modal === 'background' && <BackgroundDialog workspace={workspace} />}
    </>
  )
}

function SoundDialog({ workspace: { id, name, sound } }: { workspace: Workspace }) {
  const { soundOnFinish, soundId } = useSettingsStore(({ settings }) => settings)
  const { SoundPicker, soundName } = around
  return (
    SoundPicker && (
      <SoundPicker
        target={`Все терминалы воркспейса «${name}»`}
        value={sound}
        inheritHint={soundOnFinish ? `глобально: ${soundName(soundId)}` : 'глобально выключено'}
        onChange={(choice) => useStore.getState().setWorkspaceSound(id, choice)}
        onClose={closeModal}
      />
    )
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

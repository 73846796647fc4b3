import { useEffect, useState } from 'react'
import { BACKGROUND_NONE, BackgroundPicker, backgroundName } from '#pages/model/backgrounds'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { SoundPicker, soundName } from '#pages/model/sounds'
import { followChange, useStore } from '#pages/model/workspaces'
import { typeIntoPane } from '#pages/programs/terminal'
import { PromptLibrary } from '#pages/project/files'
import { WorktreeModal } from '#pages/project/git'
import type { Workspace } from '#shared/window/state'
import { promptTarget } from './prompt-target.ts'

const closeModal = (): void => useChromeStore.getState().setWsModal(null)
const closePrompts = (): void => useChromeStore.getState().setPromptsOpen(false)

/** The dialogs of the workspace on screen; other parts of the page ask for them through the chrome store. */
export function WorkspaceDialogs({ workspace }: { workspace: Workspace }) {
  const promptsOpen = useChromeStore((state) => state.promptsOpen)
  const modal = useChromeStore((state) => state.wsModal)
  // The next workspace on screen has dialogs of its own.
  useEffect(
    () => () => {
      closeModal()
      closePrompts()
    },
    [],
  )
  return (
    <>
      {promptsOpen && <PromptsDialog workspace={workspace} />}
      {modal === 'worktree' && <WorktreeDialog workspace={workspace} />}
      {modal === 'sound' && <SoundDialog workspace={workspace} />}
      {modal === 'background' && <WorkspaceBackgroundPicker workspace={workspace} onClose={closeModal} />}
    </>
  )
}

function PromptsDialog({ workspace }: { workspace: Workspace }) {
  /** Agents may make another pane the active one meanwhile, or close this one. */
  const [wanted = promptTarget(workspace)] = useState(() => promptTarget(workspace))
  const target = workspace.panes.find(({ id }) => id === wanted)?.id
  return (
    <PromptLibrary
      hasTarget={target !== undefined}
      onInsert={(text) => target && typeIntoPane(target, text)}
      onClose={closePrompts}
    />
  )
}

/** The agent in a copy may be one of another workspace of the project. */
function closePanesAt(path: string): number {
  const { workspaces, removePanesUnderCwd } = useStore.getState()
  const open = workspaces.filter(({ archived }) => !archived)
  return open.reduce((closed, { id }) => closed + removePanesUnderCwd(id, path), 0)
}

const WorktreeDialog = ({ workspace: { id, root } }: { workspace: Workspace }) => (
  <WorktreeModal
    root={root}
    onCreate={(agent, items) => {
      useStore.getState().addWorktreePanes(id, agent, items)
      followChange(id)
    }}
    onClosePanesAt={closePanesAt}
    onClose={closeModal}
  />
)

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

export function WorkspaceBackgroundPicker({ workspace, onClose }: { workspace: Workspace; onClose(): void }) {
  const { id, name, background } = workspace
  const general = useSettingsStore(({ settings }) => settings.backgroundId)
  const inherits = general && general !== BACKGROUND_NONE
  return (
    <BackgroundPicker
      target={`Рабочая область воркспейса «${name}»`}
      value={background}
      inheritHint={inherits ? `глобально: ${backgroundName(general, [])}` : 'глобально без фона'}
      onChange={(choice) => useStore.getState().setWorkspaceBackground(id, choice)}
      onClose={onClose}
    />
  )
}

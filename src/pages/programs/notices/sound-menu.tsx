import { type MenuItem, showOverPage } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { SoundPicker, soundName } from '#pages/model/sounds'
import { usePane, useStore } from '#pages/model/workspaces'
import { SOUND_OFF } from '#shared/programs/settings'
import { isTerminalKind, type Pane, type Workspace } from '#shared/window/state'

function inheritedSound({ name, sound }: Workspace): string {
  if (sound) return `воркспейс «${name}»: ${soundName(sound)}`
  const { soundOnFinish, soundId } = useSettingsStore.getState().settings
  return soundOnFinish ? `глобально: ${soundName(soundId)}` : 'глобально выключено'
}

function ownSound(workspace: Workspace, { sound }: Pane): string {
  if (!sound) return `наследует (${inheritedSound(workspace)})`
  return sound === SOUND_OFF ? 'выключен для этой панели' : soundName(sound)
}

function PaneSoundDialog({ workspace, paneId, onClose }: { workspace: Workspace; paneId: string; onClose(): void }) {
  const pane = usePane(workspace.id, paneId)
  if (!pane) return null
  return (
    <SoundPicker
      target={`Терминал «${pane.title}»`}
      value={pane.sound}
      inheritHint={inheritedSound(workspace)}
      onChange={(choice) => useStore.getState().setPaneSound(workspace.id, paneId, choice)}
      onClose={onClose}
    />
  )
}

const soundItem = (workspace: Workspace, pane: Pane): MenuItem => ({
  label: 'Звук завершения',
  icon: pane.sound === SOUND_OFF ? 'sound-off' : 'sound',
  hint: soundName(pane.sound),
  tooltip: `Звук завершения: ${ownSound(workspace, pane)}`,
  run() {
    showOverPage((close) => <PaneSoundDialog workspace={workspace} paneId={pane.id} onClose={close} />)
  },
})

export const soundItems = (workspace: Workspace, pane: Pane): MenuItem[] =>
  isTerminalKind(pane.agent) ? [soundItem(workspace, pane)] : []

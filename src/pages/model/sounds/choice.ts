import { findPane } from '#pages/model/records'
import { type AppSettings, CUSTOM_SOUND, SOUND_OFF } from '#shared/programs/settings'
import type { Workspace } from '#shared/window/state'
import { BUILTIN_SOUNDS } from './presets.ts'

type SoundSettings = Pick<AppSettings, 'soundOnFinish' | 'soundId'>

/** What the pane or its workspace says, before the settings are asked; undefined for a pane that is nowhere. */
function ownChoice(paneId: string, workspaces: readonly Workspace[]): string | undefined {
  const place = findPane(workspaces, paneId)
  return place && (place.pane.sound || place.workspace.sound || '')
}

/** The choice that a finish of the pane plays. */
export function resolveSound(
  paneId: string,
  workspaces: readonly Workspace[],
  { soundOnFinish, soundId }: SoundSettings,
): string | undefined {
  const own = ownChoice(paneId, workspaces)
  if (own === undefined) return undefined
  const choice = own || (soundOnFinish ? soundId : '')
  return choice && choice !== SOUND_OFF ? choice : undefined
}

/** Whether the user silenced the pane itself; one that no workspace holds is silent too. */
export const isMutedPane = (paneId: string, workspaces: readonly Workspace[]): boolean =>
  (ownChoice(paneId, workspaces) ?? SOUND_OFF) === SOUND_OFF

export function soundName(choice: string | undefined, custom: readonly { id: string; name: string }[] = []): string {
  if (!choice) return 'наследует'
  if (choice === SOUND_OFF) return 'без звука'
  if (choice.startsWith(CUSTOM_SOUND)) {
    return custom.find(({ id }) => id === choice.slice(CUSTOM_SOUND.length))?.name ?? 'свой звук'
  }
  return BUILTIN_SOUNDS.find(({ id }) => id === choice)?.name ?? choice
}

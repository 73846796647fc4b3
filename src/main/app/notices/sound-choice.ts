import { type AppSettings, SOUND_OFF } from '#shared/programs/settings'

interface HasSound {
  sound?: string
}

/** What the pane, or else its workspace, says; empty where the settings decide. */
export const ownSound = (pane: HasSound | undefined, workspace: HasSound | undefined): string =>
  pane?.sound || workspace?.sound || ''

export function resolveSound(
  own: string,
  { soundOnFinish, soundId }: Pick<AppSettings, 'soundOnFinish' | 'soundId'>,
): string | undefined {
  const choice = own || (soundOnFinish ? soundId : '')
  return choice && choice !== SOUND_OFF ? choice : undefined
}

import { useSettingsStore } from '#pages/model/settings'

export async function showHidden(filesShowHidden: boolean): Promise<void> {
  const { update, flush } = useSettingsStore.getState()
  update({ filesShowHidden })
  // The main process lists the folders by what it knows of the settings.
  await flush().catch(() => {})
}

/** What the user is about to make would seem not to be there. */
export async function showNamed(name: string): Promise<void> {
  const isHidden = name.split(/[\\/]/).some((part) => part.startsWith('.'))
  if (isHidden && !useSettingsStore.getState().settings.filesShowHidden) await showHidden(true)
}

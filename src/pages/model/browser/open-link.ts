import { record } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { normalizeUrl } from '#shared/base'
import { type LinkPlace, openUrlInPane } from './open-in-pane.ts'

/** Opens an address that an agent has named where the settings say, or in the other place with `invert`. */
export function openLink(rawUrl: string, { invert = false, ...place }: LinkPlace & { invert?: boolean } = {}): void {
  const url = normalizeUrl(rawUrl)
  if (!url) return
  const inApp = (useSettingsStore.getState().settings.linkTarget === 'internal') !== invert
  const opened = inApp && openUrlInPane(url, place)
  if (!opened) yelto.openExternal(url)
  record('link_opened', { target: opened ? 'internal' : 'external' })
}

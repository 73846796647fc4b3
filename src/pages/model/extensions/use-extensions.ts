import { useLoad } from '#pages/kit/ui'
import type { InstalledExtension } from '#shared/library/items'

const NONE: readonly InstalledExtension[] = []

const load = async () => (await yelto.extensionsControl('list'))?.extensions ?? NONE
const watch = (changed: () => void) => yelto.onExtensionsChanged(changed)

/** The installed extensions; the list follows their changes while the view lives. */
export const useExtensions = (): readonly InstalledExtension[] => useLoad(load, { watch }).value ?? NONE

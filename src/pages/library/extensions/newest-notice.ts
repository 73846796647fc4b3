import type { InstalledExtension } from '#shared/library/items'

export interface ExtensionNotice {
  title: string
  message: string
  /** ISO 8601, so that texts compare as times do. */
  time: string
}

/** The latest notice of any extension that is newer than `after`. */
export function newestNotice(extensions: readonly InstalledExtension[], after: string): ExtensionNotice | undefined {
  return extensions
    .flatMap(({ manifest, logs }) =>
      logs
        .filter(({ toast, time }) => toast && time > after)
        .map(({ time, message }) => ({ title: manifest.name, message, time })),
    )
    .reduce<ExtensionNotice | undefined>((newest, notice) => {
      return newest && newest.time >= notice.time ? newest : notice
    }, undefined)
}

/** As the engine's own page of settings speaks with it. */
declare const chrome: { send(message: 'setOriginPermissions', args: [string, string, 'allow' | 'default']): void }

export interface SiteSettings {
  origin: string
  allowed: boolean
}

/** Runs in that page. A name that an older engine does not know would end the whole browser. */
export async function changeSiteSettings(sites: readonly SiteSettings[], permissions: readonly string[]) {
  for (const name of permissions) {
    const isKnown = await navigator.permissions.query({ name: name as PermissionName }).then(
      () => true,
      () => false,
    )
    if (!isKnown) continue
    for (const { origin, allowed } of sites)
      chrome.send('setOriginPermissions', [origin, name, allowed ? 'allow' : 'default'])
  }
}

/**
 * Tells once that a page lacks something because it was opened from a file. Runs in a web page: it must not refer to
 * anything outside itself.
 */
export function watchRefused(tell: () => void): void {
  const folder = new URL('.', location.href).href
  let told = false
  function tellOnce() {
    if (!told) tell()
    told = true
  }
  // Anything but an address ("inline", "eval") was refused by the page's own policy.
  addEventListener('securitypolicyviolation', ({ blockedURI }) => {
    if (/^(?:http|ws)/.test(blockedURI)) tellOnce()
  })
  function onError({ target }: Event) {
    const { type, src, href } = target as Partial<HTMLScriptElement & HTMLLinkElement>
    const address = String(src || href)
    // The engine loads no modules from files. What the folder itself lacks is a mistake of the page.
    if (type === 'module' || (/^(?:http|file)/.test(address) && !address.startsWith(folder))) tellOnce()
  }
  addEventListener('error', onError, true)
}

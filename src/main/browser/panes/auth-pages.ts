/** Of the large providers of sign-in and payment. */
const AUTH_HOSTS = new Set([
  'accounts.google.com',
  'appleid.apple.com',
  'login.microsoftonline.com',
  'login.live.com',
  'id.vk.com',
  'oauth.vk.com',
  'oauth.yandex.ru',
  'oauth.yandex.com',
  'passport.yandex.ru',
  'passport.yandex.com',
  'id.sber.ru',
  'id.tbank.ru',
  'www.paypal.com',
  'checkout.stripe.com',
  'yoomoney.ru',
  'yookassa.ru',
])
const AUTH_SERVICES = /(?:^|\.)(?:auth0\.com|okta\.com|oktapreview\.com|onelogin\.com|clerk\.com|clerk\.accounts\.dev)$/
const AUTH_PATH = /\/(?:oauth2?|sso|sign-?in|login|authorize|auth)(?:\/|$)/

/** A page that talks to its opener while somebody signs in or pays, and so needs a real window. */
export function isAuthPopupUrl(url: string): boolean {
  if (url === '' || url === 'about:blank') return true
  if (!URL.canParse(url)) return false
  const { hostname, pathname } = new URL(url)
  return AUTH_HOSTS.has(hostname) || AUTH_SERVICES.test(hostname) || AUTH_PATH.test(pathname.toLowerCase())
}

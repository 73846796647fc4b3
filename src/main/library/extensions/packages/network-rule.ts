import type { ExtensionManifest, NetworkRule } from '#shared/library/items'

/** The rule by which the extension may send such a request there. Fails when the manifest has none. */
export function networkRule(
  { network = [] }: Pick<ExtensionManifest, 'network'>,
  url: URL,
  method: string,
): NetworkRule {
  if (url.username || url.password || url.hash) throw new Error('Недопустимый URL')
  const rule = network.find(({ origin, methods }) => origin === url.origin && methods.includes(method))
  if (!rule) throw new Error('Адрес или метод не разрешён манифестом')
  return rule
}

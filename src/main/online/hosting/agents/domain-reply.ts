import { lookup } from 'node:dns/promises'

const IPV4 = /^\d{1,3}(?:\.\d{1,3}){3}$/

const addressesOf = (name: string): Promise<string[]> =>
  lookup(name, { family: 4, all: true }).then(
    (found) => found.map(({ address }) => address),
    () => [],
  )

/** Whether a domain already leads to its server, or what the user has to do for that. */
export async function domainReply(domain: string, host: string): Promise<string> {
  const [[ip], pointed] = await Promise.all([IPV4.test(host) ? [host] : addressesOf(host), addressesOf(domain)])
  if (ip && pointed.includes(ip)) {
    return `DNS уже указывает на сервер (${ip}): HTTPS выпустится в течение минуты, адрес https://${domain}`
  }
  const now = pointed.length > 0 ? ` (сейчас домен указывает на ${pointed.join(', ')})` : ''
  const later = 'HTTPS выпустится сам, когда запись заработает (обычно от минут до пары часов).'
  return `Пользователю нужно создать у регистратора домена A-запись: ${domain} → ${ip ?? host}${now}. ${later}`
}

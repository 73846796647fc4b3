import { lookup } from 'node:dns/promises'

const IPV4 = /^\d{1,3}(?:\.\d{1,3}){3}$/

const addressesOf = (name: string, family: 4 | 6 = 4): Promise<string[]> =>
  lookup(name, { family, all: true }).then(
    (found) => found.map(({ address }) => address),
    () => [],
  )

interface Pointed {
  /** Where the domain leads now. */
  ipv4: readonly string[]
  /** The same for those who come by IPv6. Whether the server has such an address too isn't known. */
  ipv6?: readonly string[]
}

/** Whether a domain already leads to its server, or what the user has to do for that. `whom`: the user, for who reads it. */
export async function domainReply(domain: string, host: string, whom?: string): Promise<string> {
  const [[ip], ipv4, ipv6] = await Promise.all([
    IPV4.test(host) ? [host] : addressesOf(host),
    addressesOf(domain),
    addressesOf(domain, 6),
  ])
  return dnsAdvice(domain, ip ?? host, { ipv4, ipv6 }, whom)
}

/** `server`: its address, or its name when that leads nowhere. */
export function dnsAdvice(domain: string, server: string, { ipv4, ipv6 = [] }: Pointed, whom = 'Пользователю'): string {
  const others = ipv4.filter((address) => address !== server).join(', ')
  // Who only adds a record shares his visitors with the former site, and the certificate's check may end there too.
  const rest = 'иначе часть посетителей попадёт не на этот сервер, а HTTPS может не выпуститься.'
  // Many hosters give a domain one by themselves, and it stays when the other record is changed.
  const second =
    ipv6.length > 0
      ? ` У домена есть и AAAA-запись: ${ipv6.join(', ')}. Если это не адрес этого сервера, её нужно удалить, ${rest}`
      : ''
  if (ipv4.includes(server)) {
    if (others) {
      return `DNS указывает на сервер (${server}), но и на другие адреса: ${others}. ${whom} нужно удалить A-записи с ними у регистратора домена, ${rest}${second}`
    }
    return second
      ? `DNS указывает на сервер (${server}), адрес https://${domain}.${second}`
      : `DNS уже указывает на сервер (${server}): HTTPS выпустится в течение минуты, адрес https://${domain}`
  }
  const now = others && ` (сейчас домен указывает на ${others})`
  const later = 'HTTPS выпустится сам, когда запись заработает (обычно от минут до пары часов).'
  const former = others && ` Прежние A-записи домена нужно удалить, ${rest}`
  return `${whom} нужно создать у регистратора домена A-запись: ${domain} → ${server}${now}. ${later}${former}${second}`
}

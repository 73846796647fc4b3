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
  return dnsAdvice(domain, ip ?? host, pointed)
}

/** `server`: its address, or its name when that leads nowhere. `pointed`: where the domain leads now. */
export function dnsAdvice(domain: string, server: string, pointed: readonly string[]): string {
  const others = pointed.filter((address) => address !== server).join(', ')
  // Who only adds a record shares his visitors with the former site, and the certificate's check may end there too.
  const rest = 'иначе часть посетителей попадёт не на этот сервер, а HTTPS может не выпуститься.'
  if (pointed.includes(server)) {
    return others
      ? `DNS указывает на сервер (${server}), но и на другие адреса: ${others}. Пользователю нужно удалить A-записи с ними у регистратора домена, ${rest}`
      : `DNS уже указывает на сервер (${server}): HTTPS выпустится в течение минуты, адрес https://${domain}`
  }
  const now = others && ` (сейчас домен указывает на ${others})`
  const later = 'HTTPS выпустится сам, когда запись заработает (обычно от минут до пары часов).'
  const former = others && ` Прежние A-записи домена нужно удалить, ${rest}`
  return `Пользователю нужно создать у регистратора домена A-запись: ${domain} → ${server}${now}. ${later}${former}`
}

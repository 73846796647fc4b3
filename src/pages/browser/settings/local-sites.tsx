import { Button, Hint, tip } from '#pages/kit/ui'
import { setProfiles, useBrowserProfiles } from '../profiles.tsx'
import '../logins/logins.css'

const forget = (profileId: string, origin: string) =>
  yelto
    .browserLocalForget(profileId, origin)
    .then(setProfiles, (error) => console.error('[browser] решение о сайте не забыто:', error))

/** What the user has answered to sites that wanted to reach this machine or its network. */
export function LocalSites() {
  const { profiles } = useBrowserProfiles()
  const sites = profiles.flatMap(({ id, name, localSites = [] }) => localSites.map((site) => ({ ...site, id, name })))
  if (sites.length === 0) return null
  return (
    <>
      <Hint>Сайты, которые хотели обращаться к этому компьютеру и вашей сети:</Hint>
      <ul className="logins-list" aria-label="Доступ сайтов к локальной сети">
        {sites.map(({ id, name, origin, allowed }) => (
          <li key={`${id}|${origin}`} className="logins-row">
            <p className="logins-text">
              {new URL(origin).host} · {name} · {allowed ? 'разрешено' : 'запрещено'}
            </p>
            <Button
              {...tip('Забыть ответ: сайт снова спросит, когда ему понадобится доступ')}
              onClick={() => forget(id, origin)}
            >
              Снова спрашивать
            </Button>
          </li>
        ))}
      </ul>
    </>
  )
}

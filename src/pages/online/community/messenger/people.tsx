import { useState } from 'react'
import { AIMED_CLICKS_ONLY, tellWhy, tip, VirtualList } from '#pages/kit/ui'
import { displayName, openDm, useCommunity } from '#pages/model/community'
import { Face } from '../face.tsx'
import { faceOf, presenceLine } from '../texts.ts'

const ROW_HEIGHT = 44
/** The strip draws more when it is scrolled to its end. */
const FACES_AT_ONCE = 30

const write = (user: number) => void openDm(user).catch(tellWhy('Чат не открылся'))

/** How many users are online, and who they are besides the user. */
function useOnline() {
  const presence = useCommunity((community) => community.presence)
  const me = useCommunity((community) => community.me?.id)
  const users = Object.keys(presence).map(Number)
  return { count: users.length, others: users.filter((user) => user !== me), presence }
}

export function OnlineStrip() {
  const { count, others, presence } = useOnline()
  const profiles = useCommunity((community) => community.profiles)
  const [most, setMost] = useState(FACES_AT_ONCE)
  return (
    <section className="online-strip">
      <h2 className="ui-list-heading">{`В сети · ${count}`}</h2>
      {others.length > 0 && (
        <div
          // Whoever comes or leaves moves the others, and what is meant for one person must not reach another.
          {...AIMED_CLICKS_ONLY}
          onScroll={({ currentTarget: { scrollLeft, clientWidth, scrollWidth } }) => {
            if (scrollLeft + 2 * clientWidth > scrollWidth && most < others.length) setMost(most + FACES_AT_ONCE)
          }}
        >
          {others.slice(0, most).map((user) => {
            const name = displayName(profiles[user], user)
            return (
              <button
                key={user}
                type="button"
                aria-label={`Написать лично: ${name}`}
                onClick={() => write(user)}
                {...tip(`Написать лично: ${name}`)}
              >
                <Face emoji={faceOf(profiles[user])} status={presence[user]?.status} />
                <small>{profiles[user]?.nick ?? name}</small>
              </button>
            )
          })}
        </div>
      )}
    </section>
  )
}

export function PeopleOnline() {
  const { count, others } = useOnline()
  return (
    <aside className="messenger-people" aria-label="Люди в сети">
      <h2 className="ui-list-heading">{`В сети · ${count}`}</h2>
      {others.length === 0 && (
        <p className="ui-list-empty">Пока никого, кроме вас, — позовите друга, вдвоём веселее.</p>
      )}
      <VirtualList items={others} keyOf={String} rowHeight={ROW_HEIGHT} {...AIMED_CLICKS_ONLY}>
        {(user) => <PersonRow user={user} />}
      </VirtualList>
    </aside>
  )
}

function PersonRow({ user }: { user: number }) {
  const profile = useCommunity(({ profiles }) => profiles[user])
  const presence = useCommunity((community) => community.presence[user])
  if (!presence) return null
  const { status, work } = presence
  return (
    <button type="button" className="ui-item" onClick={() => write(user)} {...tip('Написать лично')}>
      <Face emoji={faceOf(profile)} status={status} />
      <span className="ui-item-text">
        <span className="talk-name">{displayName(profile, user)}</span>
        <small>{presenceLine(status, work)}</small>
      </span>
    </button>
  )
}

import { useEffect, useState } from 'react'
import { displayName, useCommunity } from '#pages/model/community'

/** Who is writing just now. It keeps its height, so that nothing moves. */
export function TypingLine({ chat }: { chat: string }) {
  const { user = 0, until = 0 } = useCommunity(({ typing }) => typing[chat]) ?? {}
  const me = useCommunity((community) => community.me?.id)
  const name = useCommunity(({ profiles }) => displayName(profiles[user], user))
  const [over, setOver] = useState(0)

  useEffect(() => {
    const timer = setTimeout(setOver, until - Date.now(), until)
    return () => clearTimeout(timer)
  }, [until])

  return (
    <p className="typing-line" role="status">
      {user > 0 && user !== me && until !== over && (
        <>
          <i />
          <i />
          <i />
          <span className="talk-name">{name}</span> печатает
        </>
      )}
    </p>
  )
}

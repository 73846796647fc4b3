import { useState } from 'react'
import { Button, EmptyState, Hint, Notice, TextInput, useRunner } from '#pages/kit/ui'
import { rt, useCommunity, validNick } from '#pages/model/community'
import { Face } from '../face.tsx'
import './dialogs.css'

const AVATARS = ['🙂', '🦊', '🐺', '🐝', '🚀', '🤖', '🐱', '🦉', '🐙', '👾', '🧠', '⚡']
const LONGEST_NICK = 24

/** Before the first chat: how the others see the user. The service tells when it has the name. */
export function NickSetup() {
  const [avatar, setAvatar] = useState(AVATARS[0]!)
  const [nick, setNick] = useState('')
  const { busy, message, run } = useRunner()
  const isValid = validNick(nick)

  function save() {
    if (!isValid) return
    void run(async () => {
      await rt({ t: 'profile.set', nick, avatar, name: useCommunity.getState().me?.name })
    })
  }

  const form = (
    <div className="nick-setup">
      <fieldset className="nick-avatars" aria-label="Аватар">
        {AVATARS.map((emoji) => (
          <button key={emoji} type="button" aria-pressed={emoji === avatar} onClick={() => setAvatar(emoji)}>
            {emoji}
          </button>
        ))}
      </fieldset>
      <TextInput
        label="Ник"
        placeholder="ник: латиница, цифры, _"
        value={nick}
        maxLength={LONGEST_NICK}
        autoFocus
        onChange={(typed) => setNick(typed.toLowerCase())}
        onEnter={save}
      />
      {nick !== '' && !isValid && <Hint>3–24 символа: a–z, 0–9 и _</Hint>}
      {message && <Notice kind="fail">{message}</Notice>}
      <Button
        kind="primary"
        size="large"
        disabled={busy || (!isValid && 'Сначала придумайте ник: 3–24 символа a–z, 0–9 и _')}
        onClick={save}
      >
        Войти в чат
      </Button>
    </div>
  )
  return (
    <EmptyState picture={<Face emoji={avatar} large />} title="Как вас называть?" actions={form}>
      Ник видят все в чате. Почту и ключ никто не видит.
    </EmptyState>
  )
}

import { useCallback, useState } from 'react'
import { Button, Dialog, ListEmpty, Notice, Progress, TextInput, useLoad, useRunner } from '#pages/kit/ui'
import { openChat, putChat, rt, useCommunity } from '#pages/model/community'
import { objectOrEmpty } from '#shared/base'
import { type CommunityChat, chatOf, each } from '#shared/online/community'
import { Face } from '../face.tsx'
import { KIND_LABEL, membersCounted } from '../texts.ts'
import './dialogs.css'

/** Where the user finds open groups, channels and rooms. */
export function Directory({ onClose }: { onClose(): void }) {
  const [words, setWords] = useState('')
  const search = useCallback(
    async () => each(chatOf, await rt({ t: 'chat.directory', ...(words && { q: words }) })),
    [words],
  )
  const { value, error } = useLoad(search)
  const found = error ? [] : value
  const chats = useCommunity((community) => community.chats)
  const { busy, message, run } = useRunner()

  function open(id: string) {
    void openChat(id)
    onClose()
  }

  const join = (entry: CommunityChat) =>
    run(async () => {
      const answer = await rt({ t: 'chat.join', chat: entry.id })
      const chat = putChat({ ...entry, ...objectOrEmpty(answer) })
      if (chat) open(chat.id)
    })

  return (
    <Dialog title="Каталог" onClose={onClose} className="talk-dialog">
      <TextInput
        label="Поиск групп, каналов и комнат"
        placeholder="Поиск групп, каналов и комнат"
        value={words}
        autoFocus
        onChange={setWords}
      />
      {message && <Notice kind="fail">{message}</Notice>}
      <ul className="directory" aria-label="Открытые чаты">
        {!found && <Progress>Загрузка…</Progress>}
        {found?.length === 0 && (
          <li>
            <ListEmpty>{error || (words ? 'Ничего не нашлось' : 'Открытых чатов пока нет.')}</ListEmpty>
          </li>
        )}
        {found?.map((entry) => {
          const { id, kind, title, emoji, about = '', members = 0 } = entry
          return (
            <li key={id}>
              <Face emoji={emoji || '💬'} />
              <span className="ui-item-text">
                <b className="talk-name">{title}</b>
                <small>{[KIND_LABEL[kind], membersCounted(members), about].filter(Boolean).join(' · ')}</small>
              </span>
              {chats[id]?.role ? (
                <Button onClick={() => open(id)}>Открыть</Button>
              ) : (
                <Button disabled={busy} onClick={() => void join(entry)}>
                  Вступить
                </Button>
              )}
            </li>
          )
        })}
      </ul>
    </Dialog>
  )
}

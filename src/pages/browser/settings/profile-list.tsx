import { useEffect, useState } from 'react'
import { Button, Hint, IconButton, Notice, Row, TextEntry, TextInput, tip } from '#pages/kit/ui'
import { browserStateOf } from '#pages/model/browser'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/base'
import type { BrowserProfile, BrowserProfiles } from '#shared/browser'
import { ProfileDot, refreshProfiles, setProfiles, useBrowserProfiles } from '../profiles.tsx'

const showName = (id: string, name: string) =>
  useBrowserProfiles.setState(({ profiles }) => ({
    profiles: profiles.map((profile) => (profile.id === id ? { ...profile, name } : profile)),
  }))

/** The default is that of new panes. Those that there are, and the agents in them, keep their logins after a restart too. */
function keepProfileOfPanes(byDefault: string): void {
  const { workspaces, setPaneBrowserProfile } = useStore.getState()
  for (const workspace of workspaces) {
    const unnamed = workspace.panes.filter(({ agent, browser }) => agent === 'browser' && !browser?.profileId)
    for (const { id } of unnamed) setPaneBrowserProfile(workspace.id, id, browserStateOf(id)?.profileId || byDefault)
  }
}

interface ProfileRowProps {
  profile: BrowserProfile
  busy: boolean
  /** The profile's deletion waits for the second click. */
  asking: boolean
  onAsk(id?: string): void
  change(request: Promise<BrowserProfiles>): Promise<void>
  wait(work: Promise<void>): void
}

function ProfileRow({ profile, busy, asking, onAsk, change, wait }: ProfileRowProps) {
  const { id, name } = profile
  const { profiles, defaultId } = useBrowserProfiles()
  const last = profiles.length === 1
  /** Of its own: every browser pane that is opened reads the profiles anew. */
  const [typed, setTyped] = useState<string>()
  function rename() {
    if (typed === undefined) return
    showName(id, typed)
    setTyped(undefined)
    void change(yelto.browserProfilesRename(id, typed))
  }
  return (
    <Row>
      <ProfileDot profile={profile} />
      <TextInput
        value={typed ?? name}
        label="Имя профиля"
        title="Имя профиля"
        disabled={busy}
        onChange={setTyped}
        // Nothing waits for it: the click that left the field would meet a disabled button.
        onBlur={rename}
      />
      {id === defaultId ? (
        <span className="browser-default">по умолчанию</span>
      ) : (
        <Button
          disabled={busy}
          {...tip('Сделать профилем по умолчанию для новых браузер-панелей')}
          onClick={() => {
            keepProfileOfPanes(defaultId)
            wait(change(yelto.browserProfilesSetDefault(id)))
          }}
        >
          по умолчанию
        </Button>
      )}
      {asking ? (
        <Button
          kind="danger"
          autoFocus
          title="Удалить профиль и все его логины"
          onBlur={() => onAsk()}
          onClick={({ detail }) => {
            // The second half of a double click confirms nothing.
            if (detail > 1) return
            onAsk()
            wait(change(yelto.browserProfilesDelete(id)))
          }}
        >
          Удалить всё
        </Button>
      ) : (
        <IconButton
          icon="trash"
          label={last ? 'Последний профиль удалить нельзя' : 'Удалить профиль — это сотрёт ВСЕ его логины и куки'}
          disabled={busy || last}
          onClick={() => onAsk(id)}
        />
      )}
    </Row>
  )
}

export function ProfileList() {
  const { profiles } = useBrowserProfiles()
  const [busy, setBusy] = useState(false)
  const [asking, setAsking] = useState<string>()
  const [newName, setNewName] = useState('')
  const [failure, setFailure] = useState('')
  useEffect(refreshProfiles, [])

  async function change(request: Promise<BrowserProfiles>) {
    setFailure('')
    try {
      setProfiles(await request)
    } catch (error) {
      setFailure(messageOf(error))
      refreshProfiles()
    }
  }
  function wait(work: Promise<void>) {
    setBusy(true)
    void work.finally(() => setBusy(false))
  }
  async function clearCaches() {
    setFailure('')
    const cleared = await yelto.browserClearCaches().catch(() => 0)
    if (cleared < profiles.length) setFailure('Кэш очищен не у всех профилей. Попробуйте ещё раз.')
  }
  function add() {
    setNewName('')
    wait(change(yelto.browserProfilesCreate(newName.trim())))
  }

  return (
    <>
      {profiles.map((profile) => (
        <ProfileRow
          key={profile.id}
          profile={profile}
          busy={busy}
          change={change}
          wait={wait}
          asking={asking === profile.id}
          onAsk={setAsking}
        />
      ))}
      {failure && <Notice kind="fail">{failure}</Notice>}
      {asking && (
        <Hint>
          Удаление сотрёт все логины профиля — восстановить их будет нельзя. Нажмите «Удалить всё», чтобы подтвердить,
          или кликните мимо, чтобы отменить.
        </Hint>
      )}
      <Row>
        <TextEntry
          value={newName}
          label="Имя нового профиля"
          placeholder="Имя нового профиля"
          onChange={setNewName}
          action="Добавить"
          busy={busy}
          onSubmit={add}
        />
      </Row>
      <Row>
        <Button
          disabled={busy}
          {...tip("Стирает кэши страниц, кода и service worker'ов всех профилей. Логины и куки остаются.")}
          onClick={() => wait(clearCaches())}
        >
          Очистить кэш
        </Button>
        <Hint>логины и куки остаются</Hint>
      </Row>
    </>
  )
}

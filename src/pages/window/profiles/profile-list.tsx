import { Badge, Button, IconButton } from '#pages/kit/ui'
import { fmtSize } from '#shared/base'
import type { ProfileView } from '#shared/window/profiles'
import { badge } from './format.ts'
import { Messages } from './messages.tsx'
import type { ProfilesPage } from './profile-forms.tsx'
import type { ProfilesDialog } from './use-profiles.ts'

export function listPage(dialog: ProfilesDialog, onClose: () => void): ProfilesPage {
  const { snapshot, busy } = dialog
  return {
    title: 'Профили',
    body: (
      <>
        <div className="profiles-info">
          <p>
            Профиль — отдельный набор данных приложения: настройки, воркспейсы, скиллы, MCP, история агентов и пароли.
            Новый профиль создаётся пустым, как будто приложение только что установили.
          </p>
          <p>
            Вход в профиль открывает его в своём окне — приложение не перезапускается, а терминалы текущего профиля
            продолжают работать. Профили можно держать открытыми одновременно.
          </p>
        </div>
        <Messages notice={dialog.notice} error={dialog.error} />
        {snapshot?.profiles.map((profile) => (
          <ProfileCard key={profile.id} profile={profile} dialog={dialog} here={profile.id === snapshot.active} />
        ))}
      </>
    ),
    footer: (
      <>
        <Button onClick={onClose}>Закрыть</Button>
        <Button kind="primary" icon="plus" disabled={busy} onClick={dialog.showCreate}>
          Новый профиль
        </Button>
      </>
    ),
  }
}

function ProfileCard({ profile, dialog, here }: { profile: ProfileView; dialog: ProfilesDialog; here: boolean }) {
  const { busy } = dialog
  const elsewhere = profile.running && !here
  const inUse = profile.running || here
  const size = fmtSize(dialog.sizes[profile.id])
  return (
    <section className="ui-card profiles-card" aria-label={profile.name}>
      <span className="profiles-badge" aria-hidden="true">
        {badge(profile)}
      </span>
      <div>
        <div className="profiles-title">
          <strong title={profile.name}>{profile.name}</strong>
          {here && <Badge tone="accent">это окно</Badge>}
          {elsewhere && <Badge tone="run">открыт</Badge>}
          {profile.builtin && <Badge>основной</Badge>}
        </div>
        <div className="profiles-place">
          <span className="profiles-path" title={profile.root}>
            {profile.root}
          </span>
          {size && <span> · {size}</span>}
        </div>
      </div>
      <div className="profiles-actions">
        {elsewhere && (
          <Button disabled={busy} onClick={() => dialog.open(profile.id)}>
            Показать окно
          </Button>
        )}
        {!inUse && (
          <Button disabled={busy} onClick={() => dialog.showSwitch(profile)}>
            Открыть
          </Button>
        )}
        <Button
          disabled={busy || (inUse && 'Профиль запущен: закройте его окно и импортируйте из другого профиля')}
          onClick={() => dialog.showCopy(profile)}
        >
          Импорт…
        </Button>
        <Button disabled={busy} onClick={() => dialog.showRename(profile)}>
          Имя
        </Button>
        <IconButton icon="folder" label="Открыть папку профиля" onClick={() => dialog.reveal(profile.id)} />
        {!profile.builtin && !inUse && (
          <Button kind="danger" disabled={busy} onClick={() => dialog.showDelete(profile)}>
            Удалить
          </Button>
        )}
      </div>
    </section>
  )
}

import type { ProfileView } from '#bridge'
import { badge, fmtSize } from './format.ts'
import { Messages } from './messages.tsx'
import type { ProfilesDialog } from './use-profiles.ts'

export function ProfileList({ dialog, onClose }: { dialog: ProfilesDialog; onClose(): void }) {
  const { snapshot, busy } = dialog
  return (
    <>
      <div className="profiles-body">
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
      </div>
      <footer className="profiles-footer">
        <button type="button" className="profiles-primary" disabled={busy} onClick={dialog.showCreate}>
          + Новый профиль
        </button>
        <button type="button" onClick={onClose}>
          Закрыть
        </button>
      </footer>
    </>
  )
}

function ProfileCard({ profile, dialog, here }: { profile: ProfileView; dialog: ProfilesDialog; here: boolean }) {
  const { busy } = dialog
  const elsewhere = profile.running && !here
  const inUse = profile.running || here
  const size = fmtSize(dialog.sizes[profile.id])
  return (
    <section className="profiles-card" data-here={here || undefined} aria-label={profile.name}>
      <span className="profiles-badge" aria-hidden="true">
        {badge(profile)}
      </span>
      <div className="profiles-about">
        <div className="profiles-title">
          <strong title={profile.name}>{profile.name}</strong>
          {here && <span className="profiles-tag profiles-tag-here">это окно</span>}
          {elsewhere && <span className="profiles-tag profiles-tag-open">открыт</span>}
          {profile.builtin && <span className="profiles-tag">основной</span>}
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
          <button type="button" disabled={busy} onClick={() => dialog.open(profile.id)}>
            Показать окно
          </button>
        )}
        {!inUse && (
          <button type="button" disabled={busy} onClick={() => dialog.showSwitch(profile)}>
            Открыть
          </button>
        )}
        <button
          type="button"
          disabled={busy || inUse}
          title={inUse ? 'Профиль запущен: закройте его окно и импортируйте из другого профиля' : undefined}
          onClick={() => dialog.showCopy(profile)}
        >
          Импорт…
        </button>
        <button type="button" disabled={busy} onClick={() => dialog.showRename(profile)}>
          Имя
        </button>
        <button type="button" title="Открыть папку профиля" onClick={() => dialog.reveal(profile.id)}>
          📁
        </button>
        {!profile.builtin && !inUse && (
          <button type="button" className="profiles-danger" disabled={busy} onClick={() => dialog.showDelete(profile)}>
            Удалить
          </button>
        )}
      </div>
    </section>
  )
}

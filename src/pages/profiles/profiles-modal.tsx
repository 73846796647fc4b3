import { type RefObject, useEffect, useId } from 'react'
import { badge } from './format.ts'
import { Messages } from './messages.tsx'
import { CopyForm, CreateForm, DeleteQuestion, OpenQuestion, RenameForm } from './profile-forms.tsx'
import { ProfileList } from './profile-list.tsx'
import './profiles.css'
import { type ProfilesDialog, useProfiles } from './use-profiles.ts'

const TITLES: Record<ProfilesDialog['view']['kind'], string> = {
  list: 'Профили',
  create: 'Новый профиль',
  copy: 'Импорт в профиль',
  rename: 'Переименовать профиль',
  delete: 'Удалить профиль',
  switch: 'Открыть профиль',
}

interface Props {
  onClose(): void
  /** The page's one way to make a dialog modal; the same function for the life of the dialog. */
  useModalDialog(onClose: () => void): RefObject<HTMLDivElement | null>
}

export function ProfilesModal({ onClose, useModalDialog }: Props) {
  const dialog = useProfiles()
  const { snapshot, view, busy } = dialog
  const titleId = useId()
  const element = useModalDialog(() => (view.kind === 'list' || busy ? onClose() : dialog.backToList()))
  const here = snapshot?.profiles.find(({ id }) => id === snapshot.active)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each view takes the one before it away, with the focus in it
  useEffect(() => {
    if (document.activeElement === document.body) element.current?.focus({ preventScroll: true })
  }, [view.kind])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the dialog closes it; the keyboard has Escape
    <div className="profiles-backdrop" onMouseDown={(event) => event.target === event.currentTarget && onClose()}>
      <div ref={element} className="profiles-dialog" role="dialog" aria-modal="true" aria-labelledby={titleId}>
        <header className="profiles-header">
          <h2 id={titleId}>{TITLES[view.kind]}</h2>
          {view.kind === 'list' && here && (
            <span className="profiles-now">
              сейчас: {badge(here)} {here.name}
            </span>
          )}
          <button type="button" className="profiles-close" aria-label="Закрыть" onClick={onClose}>
            ✕
          </button>
        </header>
        {snapshot ? (
          <CurrentView dialog={dialog} onClose={onClose} />
        ) : (
          <div className="profiles-body">
            {dialog.error ? <Messages error={dialog.error} /> : <p className="profiles-hint">Читаю профили…</p>}
          </div>
        )}
      </div>
    </div>
  )
}

function CurrentView({ dialog, onClose }: { dialog: ProfilesDialog; onClose(): void }) {
  const { view } = dialog
  switch (view.kind) {
    case 'list':
      return <ProfileList dialog={dialog} onClose={onClose} />
    case 'create':
      return <CreateForm dialog={dialog} />
    case 'copy':
      return <CopyForm dialog={dialog} target={view.target} />
    case 'rename':
      return <RenameForm dialog={dialog} target={view.target} />
    case 'delete':
      return <DeleteQuestion dialog={dialog} target={view.target} />
    case 'switch':
      return <OpenQuestion dialog={dialog} target={view.target} />
  }
}

import { Fragment } from 'react'
import { Dialog, Progress } from '#pages/kit/ui'
import { badge } from './format.ts'
import { Messages } from './messages.tsx'
import { copyPage, createPage, deletePage, openPage, type ProfilesPage, renamePage } from './profile-forms.tsx'
import { listPage } from './profile-list.tsx'
import { type ProfilesDialog, useProfiles } from './use-profiles.ts'
import './profiles.css'

export function ProfilesModal({ onClose }: { onClose(): void }) {
  const dialog = useProfiles()
  const { snapshot, view, busy } = dialog
  const here = snapshot?.profiles.find(({ id }) => id === snapshot.active)
  const { title, body, footer } = pageOf(dialog, onClose)
  return (
    <Dialog
      title={title}
      width={760}
      aside={
        view.kind === 'list' &&
        here && (
          <span className="profiles-now">
            сейчас: {badge(here)} {here.name}
          </span>
        )
      }
      // Keyed: a button of the next page must not inherit the focus of the one that led there.
      footer={footer && <Fragment key={view.kind}>{footer}</Fragment>}
      onClose={onClose}
      onEscape={view.kind === 'list' || busy ? onClose : dialog.backToList}
    >
      <div key={view.kind} className="profiles-body">
        {body}
      </div>
    </Dialog>
  )
}

function pageOf(dialog: ProfilesDialog, onClose: () => void): ProfilesPage {
  const { snapshot, view, error } = dialog
  if (!snapshot)
    return { title: 'Профили', body: error ? <Messages error={error} /> : <Progress>Читаю профили…</Progress> }
  switch (view.kind) {
    case 'list':
      return listPage(dialog, onClose)
    case 'create':
      return createPage(dialog)
    case 'copy':
      return copyPage(dialog, view.target)
    case 'rename':
      return renamePage(dialog, view.target)
    case 'delete':
      return deletePage(dialog, view.target)
    case 'switch':
      return openPage(dialog, view.target)
  }
}

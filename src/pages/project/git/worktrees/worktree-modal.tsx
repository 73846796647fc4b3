import { Icon } from '#pages/kit/icons'
import { Dialog, lazyView, tip } from '#pages/kit/ui'
import type { WorktreeProps } from './worktree-form.tsx'

const WorktreeForm = lazyView(async () => (await import('./worktree-form.tsx')).WorktreeForm)

const ABOUT =
  'Worktree — несколько отдельных рабочих копий одного проекта, по терминалу в каждой. У каждой своя ветка, ' +
  'поэтому параллельные задачи не мешают друг другу. История git общая.'

/** Makes several worktrees with a pane in each, and removes those that there are. */
export const WorktreeModal = (props: WorktreeProps) => (
  <Dialog
    title="🌿 Worktree — одной кнопкой"
    label="Worktree"
    width={600}
    className="worktrees"
    aside={
      <span {...tip(ABOUT)}>
        <Icon name="info" />
      </span>
    }
    onClose={props.onClose}
  >
    <WorktreeForm {...props} />
  </Dialog>
)

export { ChangesPanel } from './changes/changes-panel.tsx'
export { PaneCopyBadge } from './copies/pane-copy-badge.tsx'
export { WorktreeModal } from './worktrees/worktree-modal.tsx'

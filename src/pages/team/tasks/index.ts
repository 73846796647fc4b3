export { TaskBoard } from './board/task-board.tsx'

export { isWide, Table } from './table.tsx'
export { useColumns } from './use-columns.ts'

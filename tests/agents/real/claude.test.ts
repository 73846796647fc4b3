import { claudeCases } from '../claude-cases.ts'
import { PROGRAMS } from './panes.ts'

claudeCases(PROGRAMS)

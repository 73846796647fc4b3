import { claudeCases } from '../claude-cases.ts'
import { PROGRAMS } from './programs.ts'

claudeCases(PROGRAMS)

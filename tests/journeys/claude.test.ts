import { claudeCases } from '../agents/claude-cases.ts'
import { agentsFolder } from '../agents/home.ts'

claudeCases(agentsFolder)

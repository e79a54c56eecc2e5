import { DoneItemOp } from '../../model/work/done-items.ts';
import { ProjectDetail, ProjectListItem } from '../../model/work/project-views.ts';
import { ProjectCreateInput, ProjectId, ProjectSettings } from '../../model/work/projects.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { ProjectAttachmentFields } from '../shared-fields.ts';
import { Filled, Nothing } from './fields.ts';

const project = record({ id: ProjectId });

export const projectMethods = {
  'project.list': method(Nothing, record({ projects: z.array(ProjectListItem) })),
  'project.get': method(project, ProjectDetail),
  'project.create': method(
    ProjectCreateInput.extend(ProjectAttachmentFields),
    record({ id: ProjectId, folder: z.string(), threadId: z.string() }),
  ),
  /** Replaces all settings, or those that differ from what the form `began` with. */
  'project.update': method(ProjectSettings.extend({ id: ProjectId, began: ProjectSettings.optional() }), Nothing),
  'project.pause': method(project, Nothing),
  'project.resume': method(project, Nothing),
  'project.delete': method(project, Nothing),
  'project.items': method(project.extend({ op: DoneItemOp }), Nothing),
  /** Hands work out as the coordinator would; answers the thread if one started. */
  'project.startThread': method(
    project.extend({ title: Filled, prompt: Filled, agent: z.string().optional() }),
    record({ threadId: z.string().optional() }),
  ),
  /** The folder pages that carry a project. */
  'project.pages': method(Nothing, record({ pages: z.array(record({ path: z.string(), projectId: z.string() })) })),
};

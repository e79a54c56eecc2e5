// The two tools of a run that has skills: one tells how a skill is used, the other runs its scripts.
import { reasonOf } from '@corvelane/storage';
import type { ToolSet } from 'ai';
import type { SkillAccess } from '../../runtime/turn/turn-parts.ts';
import { oneByOne } from '../../tools/one-by-one.ts';
import { owningPluginIds } from '../bundle.ts';
import type { LoadedSkill } from '../loaded-skill.ts';
import { BASH_TOOL_NAME, bashTool, type Shell } from './bash-tool.ts';
import { MountWriter } from './mount-writer.ts';
import { openSandbox, type RunCommand } from './sandbox-host.ts';
import { skillFiles } from './skill-files.ts';
import { SKILL_TOOL_NAME, skillTool } from './skill-tool.ts';
import { skillDirectoriesBlock } from './texts.ts';
import type { SandboxSpec } from './wire.ts';

export function skillSandboxTools(skills: readonly LoadedSkill[], access: SkillAccess): ToolSet {
  if (skills.length === 0) return {};
  const { context, fetch, over } = access;
  const files = skillFiles(context.engine, skills);
  const writer = new MountWriter(access);
  const mounts = access.mounts.map((mount) => ({
    name: mount.name,
    pluginId: mount.pluginId,
    writable: writer.mayWrite(mount),
    paths: mount.paths.filter((path) => writer.mayList(path)),
    ...(mount.sizes && { sizes: new Map(mount.sizes) }),
  }));
  const spec: SandboxSpec = {
    files: [...files.keys()],
    mounts,
    pluginIds: owningPluginIds(skills),
    network: fetch !== undefined,
  };
  const read = async (path: string): Promise<Uint8Array> => {
    const bytes = await (files.get(path)?.() ?? writer.read(path));
    if (!bytes) throw new Error(`${path} is not in the sandbox`);
    return bytes;
  };
  const shell = bashThatCannotThrow(openSandbox(spec, { read, fetch }, { over }), writer);
  return {
    [SKILL_TOOL_NAME]: skillTool(skills),
    // Commands share their files, and what one wrote must not be taken for the work of another.
    ...oneByOne()({ [BASH_TOOL_NAME]: bashTool(shell, skillDirectoriesBlock(skills, mounts)) }),
  };
}

/** Carries out what a command wrote, and says so after its output. Whatever fails is told like the failure of a command. */
function bashThatCannotThrow(run: RunCommand, writer: Pick<MountWriter, 'write'>): Shell {
  return async (command, signal) => {
    let [stdout, stderr] = ['', ''];
    try {
      const { written, ...result } = await run(command);
      ({ stdout, stderr } = result);
      for (const file of written) {
        // A run that ended meanwhile changes nothing more.
        signal?.throwIfAborted();
        stdout += `${await writer.write(file)}\n`;
      }
      return { ...result, stdout };
    } catch (error) {
      return { stdout, stderr: stderr + reasonOf(error), exitCode: 1 };
    }
  };
}

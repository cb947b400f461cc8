/*
 * Picks a composition for one image at a time and spreads the compositions over a suite.
 * Candidates come from a table by role, are narrowed by what the image can show, and are topped up
 * with generic variants; images with several texts may get a grid instead. The candidates are
 * ranked by how often the suite has used them, and the winner is counted in the usage map that the
 * caller passes in. That map is the only state that changes, so the order in which images are
 * designed affects the result. Two helpers turn a chosen framework into wording.
 */
import type { Framework, FrameworkDecision } from '../../../contract/images/designs.ts';
import type { ImageRole } from '../../../contract/images/planned-image.ts';

/** Compositions. Frameworks with the same axis look alike from afar. */
const FRAMEWORKS: readonly Framework[] = [
  {
    id: 'centered_product',
    roles: ['hero', 'benefit', 'sku'],
    instruction: '商品放在画面中央略偏下，上方留白稍多',
    camera: 'front',
    axis: 'center',
  },
  {
    id: 'diagonal_action',
    roles: ['usage', 'steps', 'benefit'],
    instruction: '真实使用动作沿对角线展开，主体与接触面清晰',
    camera: 'three_quarter',
    axis: 'diagonal',
  },
  {
    id: 'whole_and_close_up',
    roles: ['material', 'detail', 'benefit'],
    instruction: '主体完整视图与同一部位近景建立一对一关系',
    camera: 'whole_and_macro',
    axis: 'left_to_right',
  },
  {
    id: 'near_and_far',
    roles: ['usage', 'benefit', 'hero'],
    instruction: '商品和一起用的东西在近处都清楚，环境退到远处虚化',
    camera: 'eye_level',
    axis: 'depth',
  },
  {
    id: 'evidence_focus',
    roles: ['detail', 'material', 'specification'],
    instruction: '以一处可核实的细节为视觉重心，解释文字就近',
    camera: 'macro',
    axis: 'focal_point',
  },
  {
    id: 'structure_trace',
    roles: ['structure', 'compatibility', 'detail'],
    instruction: '沿真实结构标注关系，不拆出不存在的零件',
    camera: 'high_angle',
    axis: 'along_structure',
  },
  {
    id: 'state_pair',
    roles: ['comparison', 'benefit'],
    instruction: '两个有证据支持的状态并列，比较条件一致',
    camera: 'matched_pair',
    axis: 'split',
  },
  {
    id: 'level_front',
    roles: ['dimensions', 'specification', 'sku'],
    instruction: '商品正面平视，底边贴齐一条水平线，没有透视变形，一侧多留空白',
    camera: 'orthographic',
    axis: 'baseline',
  },
  {
    id: 'human_contact',
    roles: ['usage', 'steps'],
    instruction: '手从画面一角伸入，正握住或按住商品，手指不挡住接触处',
    camera: 'hand_close_up',
    axis: 'diagonal',
  },
  {
    id: 'editorial_space',
    roles: ['hero', 'benefit', 'material'],
    instruction: '画面内容靠下居中，上方连成一片素净的空白',
    camera: 'wide',
    axis: 'center',
  },
  {
    id: 'own_hands',
    roles: ['usage', 'steps'],
    instruction: '顺着使用者自己的视线看过去，双手从画面下缘伸出，正碰着商品',
    camera: 'first_person',
    axis: 'depth',
  },
  {
    id: 'measured_edge',
    roles: ['dimensions', 'specification', 'sku'],
    instruction: '被量的边与画面平行，尺寸线两端贴住实物边缘，有尺寸线的数字写在线的中段',
    camera: 'side',
    axis: 'measured_edge',
  },
  {
    id: 'matching_views',
    roles: ['compatibility', 'structure'],
    instruction: '文字说到的那一处占大半画面，角上一小格是整件商品',
    camera: 'paired_views',
    axis: 'branch',
  },
  {
    id: 'step_path',
    roles: ['steps', 'usage'],
    instruction: '镜头正对着手在操作的地方，做完的部分留在画面左边',
    camera: 'top_down',
    axis: 'step_path',
  },
  {
    id: 'grouped_parts',
    roles: ['package', 'structure', 'specification'],
    instruction: '主件与包装清单中的部件分组，不增加赠品',
    camera: 'flat_lay',
    axis: 'radial',
  },
];

/** For roles that few frameworks serve. */
const VARIANTS = [
  {
    id: 'balanced',
    instruction: '围绕本图决策问题安排主体和说明，保持证据紧邻',
    camera: 'front',
    axis: 'offset',
  },
  {
    id: 'evidence_first',
    instruction: '先呈现可核对证据，再解释商品用途',
    camera: 'turned',
    axis: 'left_to_right',
  },
  {
    id: 'context_first',
    instruction: '先看到使用环境，再看到环境里的商品，两者都清楚',
    camera: 'three_quarter',
    axis: 'depth',
  },
];

/** For texts that each need a picture of their own. */
const GRID = {
  id: 'grid',
  instruction: '每句话配一格画面，写在自己那一格里；格子一样大，按文字的先后排列',
  camera: 'same_for_all',
  axis: 'grid',
};
/**
 * With two or more texts these roles get the grid and nothing else. With one text they compete for
 * frameworks like the other roles.
 */
const IN_GRID: ImageRole[] = ['steps', 'compatibility', 'comparison'];
/** Seen where the product is used. */
const IN_CONTEXT: ImageRole[] = ['marketing_hero', 'benefit', 'usage', 'steps', 'compatibility'];

/** What an image has to show for a framework that would be empty or misleading without it. */
const NEEDS: Record<string, (shows: Shows) => boolean> = {
  diagonal_action: ({ action }) => action,
  // Stricter than the other frameworks with hands: its camera is a close-up of the hand, so the
  // image must be a near view as well.
  human_contact: ({ action, near }) => action && near,
  own_hands: ({ action }) => action,
  step_path: ({ action }) => action,
  measured_edge: ({ dimensions }) => dimensions,
  // Narrower than the roles in the table, which also list benefit. A comparison with several texts
  // doesn't get here either, as it takes the grid first.
  state_pair: ({ role }) => role === 'comparison',
  centered_product: ({ role }) => role !== 'sku',
  whole_and_close_up: ({ role }) => role !== 'benefit',
  near_and_far: ({ role }) => role !== 'hero',
  evidence_focus: ({ role, near }) => role !== 'specification' && near,
  // A wide camera with empty space around the product contradicts a near view.
  editorial_space: ({ near }) => !near,
  level_front: ({ near }) => !near,
  structure_trace: ({ role }) => role !== 'compatibility',
  // With the line above, this leaves compatibility without an entry of FRAMEWORKS, so a single
  // text gets one of the variants.
  matching_views: ({ role }) => role !== 'compatibility',
  // One part can't be grouped, so a package with a single text falls back to the variants.
  // Structure and specification are in the table for this framework but don't pass here.
  grouped_parts: ({ role, lines }) => role === 'package' && lines > 1,
  // The key is the bare id of the variant, since the test runs before the id gets its prefix.
  context_first: ({ role, near }) => IN_CONTEXT.includes(role) && !near,
};

/** How a photographer would say it. */
const CAMERAS: Record<string, string> = {
  front: '正对着，略带俯视',
  three_quarter: '斜侧四十五度',
  whole_and_macro: '全景配一处近景',
  eye_level: '平视',
  macro: '近距离特写，留住商品一段轮廓',
  high_angle: '斜上方俯拍',
  matched_pair: '两边相同',
  orthographic: '长焦正视，不带透视',
  hand_close_up: '手部近景',
  wide: '稍远，四周多留空白',
  first_person: '使用者自己的视线',
  side: '侧面平视',
  paired_views: '两个视角',
  top_down: '正对着手在操作的地方',
  flat_lay: '平铺俯拍',
  turned: '稍稍斜着拍',
  same_for_all: '各格相同',
  near_for_all: '各格都拍近景',
};
const AXES: Record<string, string> = {
  center: '主体居中',
  diagonal: '画面沿对角线展开',
  left_to_right: '商品在一侧，文字在另一侧',
  depth: '由近到远排开',
  focal_point: '只突出一处细节',
  along_structure: '文字挨着说到的部位',
  split: '画面左右对半',
  baseline: '底边对齐一条水平线',
  measured_edge: '说明贴着被量的边',
  branch: '局部占大格，整体占小格',
  step_path: '动作从左往右',
  radial: '小件挨着大件摆',
  offset: '主体偏向一侧',
  grid: '一格挨着一格',
};

/** What a framework asks for, beside the camera. These two ask for nothing that could be drawn. */
export function directionOf({ id, instruction }: Pick<Framework, 'id' | 'instruction'>): string | undefined {
  // The underscore belongs to the prefix that madeFor puts before a variant's id, as in
  // "custom_hero_balanced".
  return /_(?:balanced|evidence_first)$/.test(id) ? undefined : instruction;
}

export function compositionLabel({ camera, axis }: Pick<Framework, 'camera' | 'axis'>): string {
  // A camera or axis without an entry appears under its raw key, so a new framework needs its
  // words in both maps. For level_front the label is "机位：长焦正视，不带透视；排布：底边对齐一条水平线".
  return `机位：${CAMERAS[camera] ?? camera}；排布：${AXES[axis] ?? axis}`;
}

/** How often each framework and each axis was used in a suite. */
export type Usage = Map<string, number>;

/**
 * What decides the composition of one image. All fields but taken decide which frameworks are
 * allowed; taken only lowers scores.
 */
export interface Shows {
  role: ImageRole;
  /** How many texts it has. */
  lines: number;
  dimensions: boolean;
  action: boolean;
  /** The product is seen from near. */
  near: boolean;
  /** The cameras of the image before and of one that says the same. This one needs another view. */
  taken: string[];
}

/** Takes the framework that the suite has used least, and counts it. */
export function chooseFramework(
  usage: Usage,
  shows: Shows,
): { framework: Framework; decision: FrameworkDecision } {
  const { role } = shows;
  // Sorting is stable, so equal scores keep the order of the table. That is what gives SKUs with
  // the same needs the same framework: they all score 100, whatever was used before.
  const scored = frameworksFor(shows)
    // Buyers compare SKUs with each other, so all of them get the same composition.
    .map(framework => ({ framework, score: role === 'sku' ? 100 : score(framework, usage, shows) }))
    .sort((a, b) => b.score - a.score)
    .slice(0, 3);
  const [{ framework }] = scored as [(typeof scored)[number]];
  // Counts go up after scoring, so the reported scores are those from before this choice. The next
  // image sees one more use of both the framework and its axis.
  for (const key of [framework.id, axisKey(framework)]) usage.set(key, (usage.get(key) ?? 0) + 1);
  const candidates = scored.map(({ framework: { id }, score }) => {
    const selected = id === framework.id;
    const reason = selected ? '适配当前信息与证据，优先减少套图构图重复' : '也适合本图，留给套图里的其他图片';
    return { id, score, selected, reason };
  });
  return { framework, decision: { decision_mode: 'delegated', selected: framework.id, candidates } };
}

/**
 * Returns the candidates in table order, with the variants last. The order matters, because it
 * settles ties.
 */
function frameworksFor(shows: Shows): Framework[] {
  const { role, lines, near } = shows;
  // The role becomes part of the id, so uses of a variant are counted for each role apart, while
  // its axis is counted together with that of all other frameworks.
  const madeFor = (variants: Omit<Framework, 'roles'>[]) =>
    variants.map(variant => ({ ...variant, id: `custom_${role}_${variant.id}`, roles: [role] }));
  if (lines > 1 && IN_GRID.includes(role))
    return madeFor([near ? { ...GRID, camera: 'near_for_all' } : GRID]);
  // A framework without an entry in NEEDS always fits.
  const isFitting = ({ id }: Pick<Framework, 'id'>) => NEEDS[id]?.(shows) ?? true;
  const fitting = FRAMEWORKS.filter(framework => framework.roles.includes(role) && isFitting(framework));
  // Fewer than three candidates would soon repeat, so variants join them. A hero that isn't near
  // has centered_product and editorial_space, and gets balanced and evidence_first as well;
  // context_first isn't for heroes. SKUs get no variants, which would break their common
  // composition.
  return fitting.length >= 3 || role === 'sku'
    ? fitting
    : [...fitting, ...madeFor(VARIANTS.filter(isFitting))];
}

/**
 * Higher is better, and scores may be negative. After a hero took centered_product, that framework
 * scores 100 - 30 - 7 = 63 for the next one, editorial_space on the same axis 93, and balanced
 * 100, so balanced wins.
 */
function score(framework: Framework, usage: Usage, { taken }: Shows): number {
  const isTaken = taken.includes(framework.camera);
  const uses = 30 * (usage.get(framework.id) ?? 0) + 7 * (usage.get(axisKey(framework)) ?? 0);
  // A taken camera costs more than two uses of a framework with its axis (74), but less than three
  // (111). It is a strong preference and no ban, so an image still gets a framework when all
  // cameras are taken.
  return 100 - uses - (isTaken ? 100 : 0);
}

/**
 * The prefix keeps axes apart from frameworks in the same map: "measured_edge" and "step_path" are
 * names of both, and would be counted twice without it.
 */
function axisKey({ axis }: Framework): string {
  return `axis:${axis}`;
}

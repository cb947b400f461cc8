import type { ImageKind, ImageRole } from '../../../contract/images/planned-image.ts';
import { CUT, done } from './claims.ts';
import { isName, type Message } from './messages.ts';

/** Images of one role take turns. */
interface Pictures {
  main: string[];
  /** As on main images, unless the same text can stand on both. Then one of them is seen from near. */
  detail?: string[];
}

/** How the sentences for pictures from near begin. */
const NEAR = '近景，';

const PART: Pictures = {
  main: ['近景，这一处最清楚，连着一截主体，看得出它在商品的哪里'],
  detail: ['整件商品放在平时用它的地方，说到的一处看得清楚'],
};

/**
 * Where things stand is up to the framework. The sentences have to be true of a lamp, a shirt and a bowl of noodles alike:
 * what can't be seen, like silence or an age, is told by the text alone.
 */
const PICTURES: Record<ImageRole, Pictures> = {
  hero: {
    main: ['商品完整入画，四周只留窄边，最好认的一面朝向镜头；背景纯净浅色，底部一道柔和的自然阴影'],
  },
  sku: { main: ['只拍这个规格，外观和件数照它自己的照片，完整入画，背景素净'] },
  marketing_hero: { main: ['商品正在使用，占画面最大的一块，说到的地方看得清，后面虚化'] },
  benefit: {
    main: [
      '商品和平时一起用的东西放在一起，说到的地方看得清',
      '商品在平时用它的地方，说到的一处朝着镜头',
      '有人正在用商品，动作自然，说到的地方不被挡住',
    ],
    detail: [
      '近景，说到的地方最清楚，旁边虚化',
      '近景，商品和别的东西一起用着，说到的地方不被挡住',
      '近景，商品正在使用，说到的地方朝着镜头',
    ],
  },
  usage: {
    main: [
      '商品正派上用场，地点一眼认得出',
      '商品正派上用场，画面里有人，动作自然',
      '商品正派上用场，一起用的东西都在画面里',
    ],
    detail: [
      '近景，商品正派上用场，它碰到的东西也看得清',
      '近景，商品正派上用场，背景里看得出地点',
      '近景，商品正派上用场，旁边只留一件配着用的东西',
    ],
  },
  material: {
    main: ['近景，商品表面的纹理和光泽看得清；看不见的用料只写名称，不另摆原料'],
    detail: ['整件商品，旁边配一小块它的表面近景；看不见的用料只写名称，不另摆原料'],
  },
  detail: PART,
  structure: { ...PART, detail: ['说到的一处看得清楚，也看得出它在商品的哪里'] },
  dimensions: {
    main: ['商品完整入画，摆正，旁边不放别的东西；数字在空白处排成一张小表，不指向商品'],
    detail: ['商品正在使用，和周围东西的大小比例真实；数字在空白处排成一张小表，不指向商品'],
  },
  specification: {
    main: ['商品完整入画，正面朝向镜头；参数在空白处排成一列，不指向商品'],
    detail: ['近景，商品在画面一侧，参数在另一侧排成一列'],
  },
  steps: {
    main: ['只拍这一步，动作快做完，用到的东西都看得清'],
    detail: ['近景，只拍这一步，正做到一半，手不挡住动作'],
  },
  compatibility: {
    main: ['商品正在使用，大小合适，看得出用在哪里'],
    detail: ['近景，商品正在使用，大小合适'],
  },
  package: { main: ['包装里有的东西平放着，互不遮挡；件数多时由文字说明，不含的东西和售后只写字'] },
  comparison: { main: ['同一件商品的两个状态，角度和光线一致'] },
  notice: { main: ['商品照平常的样子放在一角，提醒占主要位置，一行一条；不演示，不画警示符号'] },
};
const NAME: Pictures = { main: ['商品完整入画，最好认的地方看得清'] };

/** Each text has a picture of its own. */
const SERIES: Partial<Record<ImageRole, Pictures>> = {
  steps: {
    main: ['一格拍一步，按先后排，只画这一步用到的东西'],
    detail: ['近景，一格拍一步，按先后排，只画这一步用到的东西'],
  },
  compatibility: {
    main: ['每格照自己的那句话画，商品都正在使用，整件看得见'],
    detail: ['近景，每格照自己的那句话画，商品都正在使用'],
  },
  comparison: { main: ['同一件商品的几个状态各占一格，角度和光线一致'] },
};

/** What proves a claim as soon as it is seen. */
const PROOFS: [RegExp, Pictures][] = [
  [
    done(`${CUT}|剪下|剪多`),
    { main: ['手里拿着剪好的一段，剪刀和剩下的放在旁边'], detail: ['近景，剪刀正剪到一半，切边看得清'] },
  ],
  [
    done('折叠|折起|折成|折好'),
    { main: ['已经折好，看得出折后的大小'], detail: ['近景，两只手正折到一半，折的地方看得清'] },
  ],
  [
    /残胶|[撕揭].*(?:痕|不伤)/,
    {
      main: ['商品从贴过的表面揭起大半，手捏着揭起的一头，揭过的地方和旁边一样干净'],
      detail: ['近景，商品揭开一角，露出的表面和旁边一样干净'],
    },
  ],
];

export function isNear(kind: ImageKind, role: ImageRole): boolean {
  return picturesFor(kind, PICTURES[role]).some(picture => picture.startsWith(NEAR));
}

/** Begins with the texts that the picture explains, or with its subject when it has none. */
export function pictureOf(
  kind: ImageKind,
  order: number,
  role: ImageRole,
  { facts, lines, subject = '' }: Message,
): string {
  const [first = subject, ...others] = lines;
  const last = others.at(-1);
  const isClaim = role === 'benefit' || role === 'marketing_hero';
  const proof = isClaim && PROOFS.find(([words]) => words.test(first))?.[1];
  const pictures = picturesFor(
    kind,
    (isName(facts) && NAME) || (last && SERIES[role]) || proof || PICTURES[role],
  );
  const picture = pictures[order % pictures.length] as string;
  const texts = last ? `“${first}”${others.length > 1 ? '到' : '和'}“${last}”` : `“${first}”`;
  return first ? `${texts}：${picture}` : picture;
}

function picturesFor(kind: ImageKind, { main, detail = main }: Pictures): string[] {
  return kind === 'detail' ? detail : main;
}

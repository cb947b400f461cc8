/*
 * Gathers the failures of all active links into one alert above them, and is absent when there are
 * none. The list is worked out anew from the round on each render and nothing is stored here. Each
 * entry leads to its link, and the title sums the entries up by images and texts.
 */
import { Alert } from 'antd';
import { ActionButton } from '../../kit/actions/index.ts';
import { goToLink } from '../places.ts';
import { useRound } from '../use-round.ts';
import { collectLinkFailures, type LinkFailure } from './failures.ts';

/** All that needs the seller, before the links. It is red only when nothing in it is unclear. */
export function FailuresNotice() {
  const round = useRound(round => round);
  const failures = collectLinkFailures(round);
  if (failures.length === 0) return null;
  return (
    <Alert
      className="round-failures"
      type={failures.some(({ isUnclear }) => isUnclear) ? 'warning' : 'error'}
      showIcon
      title={`${howMany(failures)}没有完成，其他内容不受影响`}
      description={
        <ul>
          {failures.map(({ linkId, link, place, reason }) => (
            <li key={`${linkId} ${place}`}>
              <ActionButton type="link" size="small" icon={null} onClick={() => goToLink(linkId)}>
                {`链接 ${link}`}
              </ActionButton>
              {` · ${place} · ${reason}`}
            </li>
          ))}
        </ul>
      }
    />
  );
}

/**
 * An entry about images can stand for several, so images are summed while texts are counted by
 * entry. Entries with 2, 1 and 0 images give “3 张图片、1 处文案”; a part that is zero is left out.
 */
function howMany(failures: LinkFailure[]): string {
  const images = failures.reduce((sum, failure) => sum + failure.images, 0);
  const texts = failures.filter(failure => failure.images === 0).length;
  return [images > 0 && `${images} 张图片`, texts > 0 && `${texts} 处文案`].filter(Boolean).join('、');
}

import { ActionButton } from '../../kit/actions/index.ts';
import type { Navigate } from '../../kit/navigate.ts';
import type { PlannedJob } from '../open-product/index.ts';
import { photoStep, skusWithoutPhoto } from '../photos/skus-without-photo.ts';

interface Props {
  job: PlannedJob;
  editable: boolean;
  /** Opens the photos for these SKUs. */
  choose(skus: string[]): void;
  navigate: Navigate;
}

/** The button that settles which photo is missing. None when the listing can have all its images. */
export function PhotoSteps({ job, editable, choose, navigate }: Props) {
  if (photoStep(job) === undefined) return null;
  const lacking = skusWithoutPhoto(job).map(({ id }) => id);
  const button = { size: 'small', uiRole: 'functional', icon: null } as const;
  // With the first photo of a SKU, there is a main photo, too.
  return lacking.length > 0 ? (
    <ActionButton {...button} disabled={!editable} onClick={() => choose(lacking)}>
      选择照片
    </ActionButton>
  ) : (
    <ActionButton {...button} onClick={() => void navigate('plan-basic')}>
      去选主照片
    </ActionButton>
  );
}

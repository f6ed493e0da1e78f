export { FormatBACnetDate as DateText, FormatBACnetTime as TimeText } from '../../../PageCommon/Values/BACnetDateFormat';
